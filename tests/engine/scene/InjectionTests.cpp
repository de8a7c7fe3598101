/*
 * Checks that bound services reach a component through its Construct method before its first hook,
 * and that a required service nobody bound is reported. A live installer in a scene supplies the
 * horn in one test, a direct binding in the other.
 */
#include "TestContent.h"

#include "engine/scene/Describe.h"

namespace engine {

namespace {

struct IHorn {
    virtual ~IHorn() = default;
    virtual int Volume() const = 0;
};
struct LoudHorn : IHorn {
    static inline int Alive = 0;
    LoudHorn() { ++Alive; }
    ~LoudHorn() override { --Alive; }
    int Volume() const override { return 11; }
};
struct IRadio {};

struct Driver : Component {
    IHorn* horn = nullptr;
    int heardOnCreate = 0;
    // IRadio is never bound: as a pointer it is optional and arrives as null, while Passenger asks
    // for it by reference and must not be constructed at all.
    void Construct(const IHorn& given, IRadio* radio) {
        horn = const_cast<IHorn*>(&given);
        EXPECT_FALSE(radio);
    }
    void OnCreate() override { heardOnCreate = horn ? horn->Volume() : -1; }
};
COMPONENT(Driver) { field.Inject<&Driver::Construct>(); }

struct Passenger : Component {
    void Construct(IRadio&, IHorn&) { ADD_FAILURE(); }
};
COMPONENT(Passenger) { field.Inject<&Passenger::Construct>(); }

struct HornInstaller : Component, Installer {
    void InstallBindings(Services& services) override {
        services.Bind<IHorn>([] { return std::make_unique<LoudHorn>(); });
    }
};
COMPONENT(HornInstaller) {}

struct Injecting : TestContent {
    Injecting() : TestContent(StageMode::Playing) {}
};

TEST_F(Injecting, ComponentsGetTheirServicesBeforeTheirFirstHook) {
    Write("City.scene", "object Car\n  Driver\nobject Hidden inactive\n  Driver\nobject Last\n  HornInstaller\n");
    Scene* scene = stage->LoadScene("City");
    ASSERT_TRUE(scene);
    EXPECT_EQ(scene->Roots()[0]->Get<Driver>()->heardOnCreate, 11);
    // Hidden is inactive, so its OnCreate has not run; injection does not wait for that.
    EXPECT_TRUE(scene->Roots()[1]->Get<Driver>()->horn);
    EXPECT_EQ(stage->Create("Later").Add<Driver>().heardOnCreate, 11);
    EXPECT_EQ(LoudHorn::Alive, 1);  // made once
    stage->UnloadScene(*scene);
    // The scene goes at the end of this frame, and the horn its installer bound goes with it.
    stage->Frame();
    EXPECT_EQ(LoudHorn::Alive, 0);
}

TEST_F(Injecting, AMissingServiceIsNamedWithItsReceiver) {
    LogCapture log;
    LoudHorn horn;
    stage->GetServices().Bind<IHorn>(horn);
    stage->Create("Bus").Add<Passenger>();
    ASSERT_EQ(log.Lines().size(), 1u);
    EXPECT_EQ(log.Lines()[0].Text, "Passenger of 'Bus' needs IRadio, which nobody bound");
    EXPECT_EQ(stage->Create("Car").Add<Driver>().heardOnCreate, 11);
}

}  // namespace

}  // namespace engine
