/** The second half of each code page that `TextDecoder` doesn't know. */
const oldPages: Partial<Record<string, string>> = {
    ASCII: "",
    CP437: "ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0",
    CP850: "ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00ad±‗¾¶§÷¸°¨·¹³²■\u00a0",
};
const asianPages: Partial<Record<string, string>> = { CP932: "shift_jis", CP936: "gbk", CP949: "euc-kr", CP950: "big5" };

const readPages = new Map<string, ReadonlySet<string>>();

function lettersOf(codePage: string): ReadonlySet<string> {
    const decoder = new TextDecoder(asianPages[codePage] ?? codePage.replace("CP", "windows-"));
    const bytes: number[] = [];
    // `TextDecoder` reads some ISO pages as those of Windows, which have more letters.
    const isIso = codePage.startsWith("iso");
    for (let first = isIso ? 0xa0 : 0x80; first <= 0xff; first++) {
        for (let second = 0x40; second <= (isIso ? 0x40 : 0xff); second++) {
            // After the line break, the decoder begins a new letter, even if these two bytes aren't one.
            bytes.push(first, second, 10);
        }
    }
    // Without `stream`, Node 20 confuses Windows-1252 with Latin-1.
    const letters = new Set(decoder.decode(Uint8Array.from(bytes), { stream: true }));
    // Older programs store the quotes of Windows as these codes of the ISO pages, and they come back unchanged.
    for (const code of isIso ? Array(0x20).keys() : []) {
        letters.add(String.fromCharCode(0x80 + code));
    }
    letters.delete("\ufffd");
    return letters;
}

/** Whether a code page such as "CP1252" or "iso-8859-15" has all letters of the text. */
export function hasLetters(codePage: string, text: string): boolean {
    const others = text.match(/[^\0-\u007f]/gu) ?? [];
    if (others.length === 0) {
        return true;
    }
    const letters = readPages.get(codePage) ?? new Set(oldPages[codePage] ?? lettersOf(codePage));
    readPages.set(codePage, letters);
    return others.every((letter) => letters.has(letter));
}

/** Returns the code page of an Oracle character set such as "WE8MSWIN1252". Undefined if it has every letter, and for rare ones. */
export function oracleCodePage(characterSet: string): string | undefined {
    const [, windows] = /(?:MSWIN|PC)(125\d|949|950|437|850)$/.exec(characterSet) ?? [];
    const [, iso] = /ISO8859P(\d+)$/.exec(characterSet) ?? [];
    return windows ? `CP${windows}` : iso ? `iso-8859-${iso}` : { US7ASCII: "ASCII", ZHS16GBK: "CP936" }[characterSet];
}
