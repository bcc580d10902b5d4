import { isKnownSetting } from "../../connections/readAddress.ts";
import type { LeftOut } from "../importerContract.ts";

export interface Setting {
    name: string;
    /** Missing where the name stands alone. */
    value?: string;
    line: number;
}

export interface Section {
    /** "" before the first heading. */
    name: string;
    line: number;
    settings: Setting[];
}

/** Cuts "[section]" and "name = value" lines. `readValue` knows what quotes and signs mean in a value. */
export function readSections(text: string, comment: RegExp, readValue: (written: string) => string): Section[] {
    let section: Section = { name: "", line: 1, settings: [] };
    const sections = [section];
    for (const [at, content] of text.split("\n").entries()) {
        const line = at + 1;
        const written = content.trim();
        const [, heading] = /^\[([^\]]*)\]/.exec(written) ?? [];
        if (heading !== undefined) {
            section = { name: heading.trim(), line, settings: [] };
            sections.push(section);
        } else if (written !== "" && !comment.test(written)) {
            const equals = written.indexOf("=");
            const name = equals < 0 ? written : written.slice(0, equals).trim();
            section.settings.push({ name, value: equals < 0 ? undefined : readValue(written.slice(equals + 1).trim()), line });
        }
    }
    return sections;
}

const isKnown = ({ name }: Setting): boolean => isKnownSetting(name);

/** What one section says of its connection, and what of it Pelquin has no place for. */
export function partSettings({ name, settings }: Section): { known: [name: string, value: string][]; unknown: LeftOut[] } {
    return {
        known: settings.filter(isKnown).map((setting) => [setting.name, setting.value ?? ""]),
        unknown: settings
            .filter((setting) => !isKnown(setting))
            .map((setting) => ({
                line: setting.line,
                // The first word: what else stands there may be a password without its "=".
                what: `${setting.name.split(/\s/)[0]!.slice(0, 60)}${name && ` of ${name}`}`,
                why: /\s/.test(setting.name) ? 'The line has no "=".' : "Pelquin's connections have no such setting.",
            })),
    };
}
