/** The second half of each code page that `TextDecoder` doesn't know. */
const oldPages: Partial<Record<string, string>> = {
    CP437: "ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0",
    CP850: "ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00ad±‗¾¶§÷¸°¨·¹³²■\u00a0",
};
const asianPages: Partial<Record<string, string>> = { CP932: "shift_jis", CP936: "gbk", CP949: "euc-kr", CP950: "big5" };

const readPages = new Map<string, ReadonlySet<string>>();

function lettersOf(codePage: string): ReadonlySet<string> {
    const decoder = new TextDecoder(asianPages[codePage] ?? codePage.replace("CP", "windows-"));
    const bytes: number[] = [];
    for (let first = 0x80; first <= 0xff; first++) {
        for (let second = 0x40; second <= 0xff; second++) {
            // After the line break, the decoder begins a new letter, even if these two bytes aren't one.
            bytes.push(first, second, 10);
        }
    }
    // Without `stream`, Node 20 confuses Windows-1252 with Latin-1.
    const letters = new Set(decoder.decode(Uint8Array.from(bytes), { stream: true }));
    letters.delete("\ufffd");
    return letters;
}

/** Whether a code page such as "CP1252" has all letters of the text. */
export function hasLetters(codePage: string, text: string): boolean {
    const others = text.match(/[^\0-\u007f]/gu) ?? [];
    if (others.length === 0) {
        return true;
    }
    const letters = readPages.get(codePage) ?? new Set(oldPages[codePage] ?? lettersOf(codePage));
    readPages.set(codePage, letters);
    return others.every((letter) => letters.has(letter));
}
