/** Functions without side effects, for the page scripts. */
export const APP_PURE_HELPERS_SCRIPT = `
function cellText(value) {
    if (value === null || value === undefined) return "NULL";
    return typeof value === "object" ? JSON.stringify(value) : String(value);
}
function countNote(shown, total, noun) {
    const all = total.toLocaleString("en-US") + " " + noun + (total === 1 ? "" : "s");
    return shown < total ? "The first " + shown.toLocaleString("en-US") + " of " + all + "." : all + ".";
}
`;
