import { objectKey, type ObjectKind, type ObjectName } from "../metaInfo/schemaModel.ts";

const folders: Record<ObjectKind, string> = {
    schema: "schemas",
    extension: "extensions",
    collation: "collations",
    "text search dictionary": "text search",
    "text search configuration": "text search",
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

/** Characters and endings that some operating systems don't allow or treat specially. */
const unsafe = /[<>:"/\\|?*%\p{Cc}]|^\.|[. ]$/gu;
const ownNames = /^(?:con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i;
/** For a file's name without its extension. Operating systems allow 255 bytes. */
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

/** Assigns a path to each object. Some file systems ignore case, so names that differ only in case get a number. */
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
