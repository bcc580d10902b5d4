import { objectKey, type ObjectKind, type ObjectName } from "../metaInfo/schemaModel.ts";

const folders: Record<ObjectKind, string> = {
    schema: "schemas",
    extension: "extensions",
    collation: "collations",
    type: "types",
    sequence: "sequences",
    table: "tables",
    view: "views",
    "materialized view": "views",
    function: "functions",
    aggregate: "functions",
    procedure: "procedures",
    package: "packages",
    synonym: "synonyms",
    trigger: "triggers",
    rule: "rules",
    policy: "policies",
    event: "events",
    statistics: "statistics",
    other: "others",
};

export const blueprintFolders: ReadonlySet<string> = new Set(Object.values(folders));

/** What some system takes for something else, or not at all. */
const unsafe = /[<>:"/\\|?*%\p{Cc}]|^\.|[. ]$/gu;
const ownNames = /^(?:con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i;
/** Of a file's name, without its ending; systems take 255 bytes. */
const longestName = 180;

const escaped = (sign: string): string => [...Buffer.from(sign)].map((byte) => `%${byte.toString(16).padStart(2, "0")}`).join("");

function fileName(text: string): string {
    const safe = text.replaceAll(unsafe, escaped).replace(ownNames, "%$&");
    return Buffer.byteLength(safe) <= longestName ? safe : `${Buffer.from(safe).toString("utf8", 0, longestName).replace(/�+$/, "")}~`;
}

function wholeName({ kind, schema, name, signature }: ObjectName): string {
    const own = kind === "trigger" || kind === "rule" || kind === "policy" ? `${signature}.${name}` : name;
    const parameters = kind === "function" || kind === "procedure" || kind === "aggregate" ? signature && `(${signature})` : "";
    return `${schema && `${schema}.`}${own}${parameters}`;
}

/** Where each object stands. Some systems don't tell letters by their case, so that such names get a number. */
export function objectPaths<Named extends ObjectName>(objects: readonly Named[]): [path: string, object: Named][] {
    const taken = new Map<string, number>();
    const sorted = objects.toSorted((one, other) => (objectKey(one) < objectKey(other) ? -1 : 1));
    return sorted.map((object) => {
        const path = `${folders[object.kind]}/${fileName(wholeName(object))}`;
        const number = (taken.get(path.toLowerCase()) ?? 0) + 1;
        taken.set(path.toLowerCase(), number);
        return [`${path}${number === 1 ? "" : `~${number}`}.sql`, object];
    });
}
