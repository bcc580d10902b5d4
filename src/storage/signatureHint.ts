/** Describes what a signature allows, or asks the user to paste one. */
export function signatureHint(signature: string | undefined, isKept: boolean | undefined): string {
    if (signature === undefined) {
        // Without a pasted signature, the hint depends on whether one is already saved.
        return isKept
            ? "Its signature is saved. Paste a new address once it has expired"
            : "Of an account, or of one container, share, queue or table";
    }
    const values = new URLSearchParams(signature);
    if (!values.has("sig")) {
        return "It isn't signed, so only public content can be read";
    }
    // A signature without an end gives NaN, like a date that can't be parsed.
    const end = values.get("se");
    const time = end === null ? NaN : Date.parse(end);
    if (Number.isNaN(time)) {
        return "Its end is set by a stored policy";
    }
    // The Swedish format resembles ISO, in local time: "2027-03-01 14:05:09" is cut after 16
    // characters to "2027-03-01 14:05".
    const shown = new Date(time).toLocaleString("sv").slice(0, 16);
    return time < Date.now() ? `Its signature expired on ${shown}. Ask for a new address` : `Its signature expires on ${shown}`;
}
