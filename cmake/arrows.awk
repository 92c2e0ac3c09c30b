# awk -f arrows.awk docs/architecture.md uses.txt includes.txt
#
# Refuses a folder that uses one on a higher floor of the house (the table in docs/architecture.md) or one that leads back to it, and a file
# that includes what its folder doesn't use. Tests may use higher floors; what lies in testing/ is for them and for the simulator.

function refuse(text) {
    if (!said[text]++) print text > "/dev/stderr"
    refused = 1
}

function parent(path) { return path ~ /\// ? substr(path, 1, match(path, "/[^/]*$") - 1) : "" }

# The library that a file belongs to is the deepest folder above it that has a CMakeLists.txt.
function library_of(file) {
    for (file = parent(file); file && !(file in targets); file = parent(file));
    return file
}

function floor_of(folder) {
    if (folder ~ "/screens$") return floors["*/screens"]
    while (folder && !(folder in floors)) folder = parent(folder)
    return floors[folder]
}

function is_for_tests(name) { return name ~ /_(test|testing|benchmark|fuzz)(\.cc)?$/ || name ~ "/testing/" }

# Marks all folders that a target leads to.
function follow(start, target,   count, i, used) {
    if ((start, target) in reached) return
    reached[start, target] = 1
    if (!is_for_tests(start)) sees[home[start], home[target]] = 1
    tests_see[home[start], home[target]] = 1
    count = split(links[target], used, " ")
    for (i = 1; i <= count; i++) if (used[i] in home) follow(start, used[i])
}

FNR == 1 { input++ }

input == 1 && /^\|.*`/ {  # the row of a floor's first folder has its name
    split($0, cell, "|")
    if (cell[2] ~ /[a-z]/) floor++
    count = split(cell[3], names, "`")
    for (i = 2; i <= count; i += 2) {
        sub("/$", "", names[i])
        floors[names[i]] = floor
    }
}

input == 2 {
    targets[$1] = targets[$1] " " $2
    home[$2] = $1
    for (i = 3; i <= NF; i++) links[$2] = links[$2] " " $i
}

input == 3 && FNR == 1 {
    for (target in home) follow(target, target)
    for (target in home) {
        if (is_for_tests(target)) continue
        folder = home[target]
        count = split(links[target], used, " ")
        for (i = 1; i <= count; i++) {
            lower = home[used[i]]
            if (!lower || lower == folder) continue
            if ((used[i], target) in reached) refuse(folder "/CMakeLists.txt: " used[i] " leads back to " target)
            if (folder == "platform/url" && (lower == "net/url" || lower == "net/cookies")) continue  # written once, for both
            if (floor_of(lower) < floor_of(folder))
                refuse(folder "/CMakeLists.txt: " used[i] " is on a higher floor (docs/architecture.md)")
        }
    }
}

input == 3 {
    split($0, part, ":")
    file = part[1]
    split($0, quoted, "\"")
    included = quoted[2]
    from = library_of(file)
    to = library_of(included)
    if (!from || !to || from == to) next
    where = file ":" part[2] ": "
    if (is_for_tests(file)) {
        if (!((from, to) in tests_see)) refuse(where "the tests of " from " don't use " to ", so they can't include " included)
    } else if (is_for_tests(included) && from !~ /^simulator/)
        refuse(where included " is for tests")
    else if (!((from, to) in sees))
        refuse(where from "/CMakeLists.txt doesn't use " to ", so this can't include " included)
}

END { exit refused }
