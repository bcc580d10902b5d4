/** Invisible characters can split words, hide them or reverse their order, so that a text reads like another one. */
const hidden = /(?![\t\n ])[\p{Cc}\p{Cf}\p{Zs}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}\u2800]/gu;
/** The same is true of strokes over other characters, and of marks on anything other than letters: "=" with one of them is "≠". */
const strokes = /[\u0334-\u0338\u20D0-\u20FF]|(?<![\p{L}\p{M}])\p{M}/gu;

/** Cyrillic, Greek, Armenian and phonetic letters that look like Latin ones, and mathematical letters. */
const alike =
    /[\u0405\u0406\u0408\u0410\u0412\u0415\u041A\u041C-\u041E\u0420-\u0423\u0425\u0430\u0435\u043E\u0440\u0441\u0443\u0445\u0455\u0456\u0458\u0475\u04AE\u04AF\u04BB\u04C0\u04CF\u0501\u050C\u051A-\u051D\u037F\u0391\u0392\u0395-\u0397\u0399\u039A\u039C\u039D\u039F\u03A1\u03A4\u03A5\u03A7\u03B1\u03B9\u03BA\u03BD\u03BF\u03C1\u03C5\u03F2\u03F3\u03F9\u0570\u0578\u057D\u0581\u0585\u0251\u0261\u0269\u01C0\u01C3\u2170-\u217F\u{1D400}-\u{1D7FF}]/gu;
const onlyLatin = /^[\p{Script=Latin}\p{M}]*$/u;

/** Characters that look like a closing quote but aren't. Between letters, they are apostrophes. */
const quote =
    /(?<!\p{L})[\u02B9\u02BB-\u02BD\u2018-\u201B\u2032\u2035\u00B4\uA78C\uFF07]|[\u02B9\u02BB-\u02BD\u2018-\u201B\u2032\u2035\u00B4\uA78C\uFF07](?!\p{L})/gu;
const doubleQuote = /[\u02BA\u02EE\u201C-\u201F\u2033\u2036\uFF02]/gu;

const codeOf = (character: string): string => `⟨U+${character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0")}⟩`;

/** Returns a text in which every character is visible. */
export const withHidden = (text: string): string => text.replaceAll(/\r\n?/g, "\n").replaceAll(hidden, codeOf);

/**
 * Also replaces characters that look like others. A word with letters from several scripts may not be the name that it seems to be. A word
 * that is entirely in another script stays as it is if the text contains more of that script.
 */
export function withLookalikes(text: string): string {
    const hasOthers = !onlyLatin.test(text.replaceAll(alike, "").replaceAll(/\P{L}/gu, ""));
    const marked = withHidden(text)
        .replaceAll(strokes, codeOf)
        .replaceAll(/[\p{L}\p{M}\p{Nl}\u{1D7CE}-\u{1D7FF}]+/gu, (word) => {
            const latin = word.replaceAll(alike, "");
            return onlyLatin.test(latin) && (latin !== "" || !hasOthers) ? word.replaceAll(alike, codeOf) : word;
        })
        .replaceAll(quote, codeOf);
    return text.includes('"') ? marked.replaceAll(doubleQuote, codeOf) : marked;
}
