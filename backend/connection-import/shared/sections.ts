import { isKnownSetting } from "../../connections/readAddress.ts";
import type { LeftOut } from "../importerContract.ts";

export interface Setting {
    name: string;
    /** Undefined if the line only contains a name. */
    value?: string;
    line: number;
}

export interface Section {
    /** "" before the first heading. */
    name: string;
    line: number;
    settings: Setting[];
}

/** Splits a text into "[section]" and "name = value" lines. `readValue` handles quotes and escapes in values. */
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

/** Separates the settings of a section that Pelquin supports from the others. */
export function partSettings({ name, settings }: Section): { known: [name: string, value: string][]; unknown: LeftOut[] } {
    return {
        known: settings.filter(isKnown).map((setting) => [setting.name, setting.value ?? ""]),
        unknown: settings
            .filter((setting) => !isKnown(setting))
            .map((setting) => ({
                line: setting.line,
                // Only the first word: the rest may be a password whose "=" is missing.
                what: `${setting.name.split(/\s/)[0]!.slice(0, 60)}${name && ` of ${name}`}`,
                why: /\s/.test(setting.name) ? 'The line has no "=".' : "Pelquin doesn't have this setting.",
            })),
    };
}
