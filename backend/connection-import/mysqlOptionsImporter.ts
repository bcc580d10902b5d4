/*
 * Collects the options of all groups first and builds the connections afterwards. Groups that
 * every client reads are merged into one common section, and those with a suffix into one section
 * per suffix. The common section gives a connection of its own if it has settings, and also
 * precedes the settings of each suffix. Includes, unknown options and groups of other programs end
 * up in `leftOut`.
 */
import { readSettings } from "../connections/readAddress.ts";
import { addFound, type ConnectionImporter, type ImportedConnections } from "./importerContract.ts";
import { partSettings, readSections, type Section, type Setting } from "./shared/sections.ts";

/** Groups that every client program reads. */
const forAll = /^(client|client-server|client-mariadb|mariadb-client|mysql)$/;
/** Groups that a program also reads if it is started with --defaults-group-suffix. */
const forOne = /^(?:client[-_]?|mysql_(?!upgrade$|install_db$|secure_installation$))(.+)$/;

/**
 * A backslash before any other character is kept, so `\w` stays `\w`.
 */
const escapes: Record<string, string> = { b: "\b", t: "\t", n: "\n", r: "\r", s: " ", "\\": "\\" };

/** A value may be quoted, and a "#" after it starts a comment. */
function readValue(written: string): string {
    // The quoted forms come first because a "#" inside quotes is part of the value. If other text
    // follows the closing quote, the bare form matches instead and keeps the quotes.
    const [, double, single, bare] = /^(?:"((?:[^"\\]|\\.)*)"|'((?:[^'\\]|\\.)*)'|([^#]*))\s*(?:#.*)?$/.exec(written) ?? [];
    const value = double ?? single ?? (bare ?? written).trim();
    return value.replace(/\\(.)/g, (whole, sign: string) => escapes[sign] ?? whole);
}

function withPlainNames(setting: Setting): Setting {
    // Makes spellings such as `ssl_mode` and `SSL-MODE` equal before the options are looked up.
    const name = setting.name.toLowerCase().replaceAll("_", "-");
    switch (name) {
        case "socket":
            return { ...setting, name: "host" };
        case "skip-ssl":
            // The option has no value of its own, so it becomes the `ssl` option, switched off.
            return { ...setting, name: "ssl", value: "0" };
        default:
            return { ...setting, name };
    }
}

const isInclude = ({ name }: Setting): boolean => name.startsWith("!");

/**
 * Reads the option files of MySQL's and MariaDB's programs, such as `my.cnf`. The options common to all connections apply to each group.
 */
export const importMysqlOptions: ConnectionImporter = (text) => {
    const imported: ImportedConnections = { found: [], leftOut: [] };
    const common: Section = { name: "", line: 1, settings: [] };
    // By suffix, so `[client_live]` and `[mysql_live]` fill the same section.
    const own = new Map<string, Section>();
    for (const section of readSections(text, /^[#;]/, readValue)) {
        for (const { name, line } of section.settings.filter(isInclude)) {
            imported.leftOut.push({ line, what: name, why: "Import the included files separately." });
        }
        const settings = section.settings.filter((setting) => !isInclude(setting)).map(withPlainNames);
        const { known, unknown } = partSettings({ ...section, settings });
        const [, name] = forOne.exec(section.name) ?? [];
        if (forAll.test(section.name) || name !== undefined) {
            imported.leftOut.push(...unknown);
            // The common groups are tested first because `client-server` also matches the other
            // pattern, with the suffix "server".
            const group = forAll.test(section.name) ? common : (own.get(name!) ?? { name: name!, line: section.line, settings: [] });
            if (group !== common) {
                own.set(group.name, group);
            } else if (group.settings.length === 0) {
                // The common section gets the line of the first group that adds settings to it,
                // not of a later one.
                group.line = section.line;
            }
            group.settings.push(...known.map(([known, value]) => ({ name: known, value, line: section.line })));
        } else if (settings.length > 0) {
            imported.leftOut.push({ line: section.line, what: `[${section.name}]`, why: "It is for another program." });
        }
    }
    // Has to wait until all groups are read, since a common group may follow the groups that it
    // applies to.
    for (const { name, line, settings } of [common, ...own.values()]) {
        if (settings.length > 0) {
            // The group's own settings come last to override the common ones: with `socket` in
            // `[mysql]` and `host` in `[client_live]`, the latter's host is used.
            const all = name === "" ? settings : [...common.settings, ...settings];
            const address = readSettings(
                "mysql",
                all.map((setting) => [setting.name, setting.value ?? ""]),
            );
            addFound(imported, address, line, name);
        }
    }
    return imported;
};
