# Prints a scene of random components: awk -v seed=7 -f random-scene.awk FILES FIELDS
# FILES has a line for each asset, its type and its reference, and for each template; FIELDS is what ./run fields prints.

function below(most) { return int(rand() * most) }
function chance(share) { return rand() < share }
function indent(depth) { return sprintf("%" depth * 2 "s", "") }

# Mostly what a person would type, and sometimes the ends of the range.
function number(range, isWhole, ends, least, most, value) {
    least = -1000
    most = 1000
    if (range ~ / to /) {
        split(range, ends, " to ")
        least = ends[1]
        most = ends[2]
    } else if (range ~ /^from /) {
        least = substr(range, 6)
        most = least + 1000
    } else if (range ~ /^up to /) {
        most = substr(range, 7)
        least = most - 1000
    }
    value = chance(0.1) ? least : chance(0.1) ? most : chance(0.5) ? least + (most - least) * rand() ^ 3 : least + (most - least) * rand()
    return isWhole ? int(value) : value
}

function numbers(many, range, isWhole, text) {
    while (many-- > 0) text = text " " number(range, isWhole)
    return text
}

# The scene's object that has such a component, made if need be.
function object(type, candidates, i, id) {
    for (id = 1; id <= objects; ++id)
        if (isA(types[id], type) && chance(0.5)) return "#" id
    if (objects >= 12) return "none"
    candidates = split(heirs[type], i, " ")
    if (!candidates) return "none"
    types[++objects] = i[1 + below(candidates)]
    return "#" objects
}

function isA(type, wanted) {
    while (type && type != wanted) type = base[type]
    return type == wanted
}

function reference(type, options, many) {
    if (chance(0.2)) return "none"
    if (type == "SceneObject") return chance(0.2) ? pick(files["template"]) : "#" (1 + below(objects))
    if (kind[type] == "settings") return files[type] ? pick(files[type]) : "none"
    return object(type)
}

function pick(words, options) { return options[1 + below(split(words, options, " "))] }

function isWord(type) { return type ~ /^(float|integer|bool|text|reference to .*)$/ || type ~ /: / }

# What follows a field's name, up to the end of its last line.
function value(type, range, depth, text, many, parts) {
    if (type == "float") return " " number(range, 0)
    if (type == "integer") return " " number(range, 1)
    if (type ~ /^(layer|category|area)$/) return " " below(32)
    if (type ~ /^(layers|categories|areas)$/) return chance(0.5) ? " all but 3" : " 1 17"
    if (type == "bool") return chance(0.5) ? " true" : " false"
    if (type == "text") return chance(0.3) ? " \"\"" : " \"Linden\""
    if (type == "color") return sprintf(" #%06X", below(16777216))
    if (type ~ /^[234] floats$/) return numbers(substr(type, 1, 1), range, 0)
    if (type ~ /^[234] integers$/) return numbers(substr(type, 1, 1), range, 1)
    if (type ~ /^reference to /) return " " reference(substr(type, 14))
    if (type ~ /^optional /) return chance(0.5) ? " absent" : value(substr(type, 10), range, depth)
    if (type == "curve") return items("4 floats", "", depth)
    if (type ~ /^list of /) return items(substr(type, 9), range, depth)
    if (type ~ /^dictionary from text to /) {
        type = substr(type, 25)
        return isWord(type) ? "\n" indent(depth + 1) "- \"Linden\" =" value(type, range, depth + 1) : ""
    }
    if (type ~ /: /) {
        sub(/^[^:]*: /, "", type)
        gsub(/,/, "", type)
        return " " pick(type)
    }
    return kind[type] == "record" && depth < 8 ? "\n" fieldsOf(type, depth + 1) : ""
}

function items(type, range, depth, text, many) {
    many = chance(0.1) ? 20 : below(4)
    while (many-- > 0) {
        if (isWord(type)) text = text value(type, range, depth)
        else if (kind[type] == "record") text = text "\n" indent(depth + 1) "- " substr(fieldsOf(type, depth + 2), depth * 2 + 5)
        else text = text "\n" indent(depth + 1) "-" value(type, range, depth + 1)
    }
    return text
}

# Half of them, each on a line of its own.
function fieldsOf(type, depth, text, i) {
    for (i = 1; i <= count[type]; ++i)
        if (chance(0.5)) text = text (text ? "\n" : "") indent(depth) name[type, i] value(form[type, i], span[type, i], depth)
    return text
}

FNR == NR { files[$1] = files[$1] " " $2; next }
/^## / { current = $2 }
/^(component|record|settings)/ {
    kind[current] = $1
    sub(/,/, "", kind[current])
    if ($2 == "extends") base[current] = $3
    order[++known] = current
}
/^\| / && !/^\| field / {
    gsub(/\\\|/, "/")
    split($0, cell, / \| /)
    name[current, ++count[current]] = substr(cell[1], 3)
    form[current, count[current]] = cell[2]
    span[current, count[current]] = cell[4]
}

END {
    srand(seed)
    for (i = 1; i <= known; ++i) {
        if (kind[order[i]] == "component") components[++total] = order[i]
        for (type = order[i]; type; type = base[type]) heirs[type] = heirs[type] " " order[i]
    }
    if (chance(0.3)) {
        plan = chance(0.5) ? "SmallCity" : "SmallCityOnFoot"
        print "object \"City\"\n  CityBuilder\n    plan @Random/" plan ".asset"
        if (plan ~ /OnFoot/) print "  SceneBootstrap\n  CitySettingsInitializer"
    }
    for (many = 1 + below(5); many > 0; --many) types[++objects] = components[1 + below(total)]

    # Values may bring further objects.
    for (id = 1; id <= objects; ++id) {
        print "object \"Object " id "\" #" id (chance(0.05) ? " inactive" : "")
        if (chance(0.5)) print "  position" numbers(3, "-50 to 50")
        if (chance(0.2)) print "  angles" numbers(3, "-180 to 180")
        if (chance(0.1)) print "  scale" numbers(3, "0 to 3")
        print "  " types[id] (chance(0.05) ? " disabled" : "")
        text = fieldsOf(types[id], 2)
        if (text) print text
        if (chance(0.2)) print "  " components[1 + below(total)]
        if (chance(0.05)) print "  " types[id]
    }
}
