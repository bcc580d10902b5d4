/** The encodings to choose from, by the names that `TextDecoder` supports. For each script, the usual one comes first. */
export const encodings = {
    "utf-8": "UTF-8",
    "utf-16le": "UTF-16",
    "utf-16be": "UTF-16, big-endian",
    "windows-1252": "Windows-1252",
    "windows-1250": "Windows-1250",
    "windows-1251": "Windows-1251",
    "windows-1253": "Windows-1253",
    "windows-1254": "Windows-1254",
    "windows-1255": "Windows-1255",
    "windows-1256": "Windows-1256",
    "windows-1257": "Windows-1257",
    "iso-8859-2": "ISO 8859-2",
    "iso-8859-5": "ISO 8859-5",
    "iso-8859-7": "ISO 8859-7",
    "iso-8859-15": "ISO 8859-15",
    "koi8-r": "KOI8-R",
    "koi8-u": "KOI8-U",
    ibm866: "IBM 866",
    macintosh: "Mac Roman",
    shift_jis: "Shift JIS",
    "euc-jp": "EUC-JP",
    gb18030: "GB 18030",
    big5: "Big5",
    "euc-kr": "EUC-KR",
} as const;

export type Encoding = keyof typeof encodings;
