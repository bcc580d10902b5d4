const step = "  ";
/** The maximum indentation depth. */
const deepest = 60;

const sections = { "<!--": "-->", "<![CDATA[": "]]>", "<?": "?>" };

/** The end of the markup that begins here. */
function endOf(text: string, at: number): number {
    const behind = (what: string, from: number): number => {
        const found = text.indexOf(what, from);
        return found < 0 ? text.length : found + what.length;
    };
    for (const [start, end] of Object.entries(sections)) {
        if (text.startsWith(start, at)) {
            return behind(end, at + start.length);
        }
    }
    const isDeclaration = text.startsWith("<!", at);
    const marks = isDeclaration ? /["'>[]/g : /["'>]/g;
    for (let from = at + 1; from < text.length;) {
        marks.lastIndex = from;
        const [mark] = marks.exec(text) ?? [];
        if (mark === undefined) {
            break;
        }
        if (mark === ">") {
            return marks.lastIndex;
        }
        from = behind(mark === "[" ? "]" : mark, marks.lastIndex);
    }
    return text.length;
}

/** Splits the text into markup and the text in between. Markup without an end takes the rest, so that no text is searched twice. */
function tokensOf(text: string): string[] {
    const tokens: string[] = [];
    for (let at = 0; at < text.length;) {
        const next = text.indexOf("<", at);
        const end = next === at ? endOf(text, at) : next < 0 ? text.length : next;
        tokens.push(text.slice(at, end));
        at = end;
    }
    return tokens;
}

const isText = (token: string): boolean => token.startsWith("<![CDATA[") || (!token.startsWith("<") && token.trim() !== "");
const closes = (token: string): boolean => token.startsWith("</");
const opens = (token: string): boolean => /^<[^!?/]/.test(token) && !token.endsWith("/>");

/**
 * Elements that contain both text and other elements, by the index of their first token; -1 is the document. White space matters in them.
 */
function withText(tokens: readonly string[]): Set<number> {
    const found = new Set<number>();
    const open: number[] = [];
    tokens.forEach((token, at) => {
        const isAll = opens(tokens[at - 1] ?? "") && closes(tokens[at + 1] ?? "");
        if (isText(token) || (isAll && token.trim() === "")) {
            found.add(open.at(-1) ?? -1);
        } else if (closes(token)) {
            open.pop();
        } else if (opens(token)) {
            open.push(at);
        }
    });
    return found;
}

/** Puts elements on lines of their own, except inside elements with text, which stay unchanged. */
export function reindentXml(text: string): string {
    const tokens = tokensOf(text);
    const asTheyAre = withText(tokens);
    const parts: string[] = [];
    const around = [{ isLaidOut: !asTheyAre.has(-1), isEmpty: true }];
    tokens.forEach((token, at) => {
        const parent = around.at(-1)!;
        if (closes(token) && around.length > 1) {
            around.pop();
        }
        if (parent.isLaidOut) {
            if (token.trim() === "") {
                return;
            }
            if (closes(token) ? !parent.isEmpty : parts.length > 0) {
                parts.push("\n", step.repeat(Math.min(around.length - 1, deepest)));
            }
        }
        parent.isEmpty = false;
        parts.push(token);
        if (opens(token)) {
            around.push({ isLaidOut: parent.isLaidOut && !asTheyAre.has(at), isEmpty: true });
        }
    });
    return parts.join("");
}
