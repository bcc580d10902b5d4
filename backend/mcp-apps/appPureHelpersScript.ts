/** Functions without side effects, for the page scripts. */
export const APP_PURE_HELPERS_SCRIPT = `
function cellText(value) {
    if (value === null || value === undefined) return "NULL";
    return typeof value === "object" ? JSON.stringify(value) : String(value);
}
function isNumbers(values) {
    const given = values.filter((value) => value !== null && value !== undefined);
    return given.length > 0 && given.every((value) => /^-?(0|[1-9]\\d*)(\\.\\d+)?$/.test(value));
}
function countNote(count, noun, isCutOff) {
    const all = count.toLocaleString("en-US") + " " + noun + (count === 1 ? "" : "s");
    return isCutOff ? "The first " + all + "; there are more." : all + ".";
}
function textOf(result) {
    return (result.content ?? []).map((block) => block.text ?? "").join("\\n");
}
`;
