/*
 * Opens a blueprint from an archive or a folder and returns its manifest with a sorted list of
 * scripts. Both sources become the same map from a name to a function that reads the file, so the
 * checks that follow don't depend on the source. Only the manifest is read at once; a script's
 * text is loaded when its read function is called, and limits on size or links are checked then.
 */
import { readFile, realpath, stat } from "node:fs/promises";
import { dirname, join, sep } from "node:path";
import { engines } from "../../language/engines.ts";
import { unpacked, zipEntries } from "../data-import/zipEntries.ts";
import { dataFolder, manifestName, type BlueprintManifest } from "./databaseBlueprintTypes.ts";
import { blueprintFolders } from "./objectPaths.ts";
import { isArchive, scriptsIn } from "./writeBundle.ts";

/** In bytes. Pelquin doesn't write larger files, and they could fill the memory. */
const largestFile = 500_000_000;
const mostFiles = 200_000;

export interface ReadBundle {
    manifest: BlueprintManifest;
    /** All scripts, by their paths. Each is read on request. */
    scripts: { path: string; read: () => Promise<string> }[];
}

/**
 * Accepts exactly one folder level: "tables/a.sql" is a script if "tables" is a known folder, but
 * "a.sql" and "tables/old/a.sql" are not.
 */
const isScript = (name: string): boolean => {
    const [folder, file, ...more] = name.split("/");
    return file?.endsWith(".sql") === true && more.length === 0 && (blueprintFolders.has(folder!) || folder === dataFolder);
};

type Files = Map<string, () => Promise<string>>;

const tooLarge = (name: string): Error =>
    new Error(`${name} has more than ${largestFile / 1e6} MB. A blueprint's files should be readable, so write it without these rows.`);

async function filesOfArchive(path: string): Promise<Files> {
    // Names that end with a slash are folders in the archive, not files.
    const entries = [...(await zipEntries(path))].filter(([name]) => !name.endsWith("/"));
    return new Map(
        entries.map(([name, entry]) => [
            name,
            async () => {
                const parts: Buffer[] = [];
                let size = 0;
                for await (const { bytes } of unpacked(path, entry)) {
                    // Counts the bytes as they are unpacked and stops at the first part that
                    // exceeds the limit, so that a small archive can't expand until the memory is
                    // full.
                    size += bytes.length;
                    if (size > largestFile) {
                        throw tooLarge(name);
                    }
                    parts.push(bytes);
                }
                return Buffer.concat(parts).toString();
            },
        ]),
    );
}

/** A blueprint may come from a stranger, so its links mustn't lead to other files on this computer. */
async function filesOfFolder(folder: string): Promise<Files> {
    const scripts = await scriptsIn(folder);
    // The folder may itself be reached through a link, so both sides of the comparison below must
    // be resolved.
    const home = await realpath(folder);
    return new Map(
        [manifestName, ...scripts].map((name) => [
            name,
            async () => {
                const path = await realpath(join(folder, name));
                // The separator at the end matters: without it, "/a/bc/x" would count as inside
                // "/a/b". A root folder already ends with one.
                if (!path.startsWith(home.endsWith(sep) ? home : home + sep)) {
                    throw new Error(`${name} is a link to a file outside the blueprint's folder. Put the file itself there.`);
                }
                if ((await stat(path)).size > largestFile) {
                    throw tooLarge(name);
                }
                return readFile(path, "utf8");
            },
        ]),
    );
}

function asManifest(text: string): BlueprintManifest {
    const { format, engine, options } = JSON.parse(text) as Partial<BlueprintManifest>;
    if (format !== 1) {
        throw new Error(`This blueprint has the format ${String(format)}. This Pelquin reads the format 1: a newer one may read it.`);
    }
    // Object.hasOwn rejects names that every object inherits, such as "toString", which a plain
    // lookup would accept.
    if (engine === undefined || !Object.hasOwn(engines, engine)) {
        throw new Error(`The blueprint is for an unknown engine: ${String(engine)}.`);
    }
    // Options that aren't strings are dropped without an error, and missing options become an
    // empty object.
    const known = Object.entries(options ?? {}).filter(([, value]) => typeof value === "string");
    return { format, engine, options: Object.fromEntries(known) };
}

/** Reads a blueprint: an archive, or the folder of the given manifest. */
export async function readBundle(path: string): Promise<ReadBundle> {
    const files = await (isArchive(path) ? filesOfArchive(path) : filesOfFolder(dirname(path)));
    // This can only be missing in an archive. For a folder the name is always in the map, and a
    // missing file fails when it is read.
    const manifest = files.get(manifestName);
    if (!manifest) {
        throw new Error(`There is no ${manifestName} in it, so it isn't a blueprint.`);
    }
    // Counts all files of an archive, including those that aren't scripts, and comes before
    // anything is unpacked.
    if (files.size > mostFiles) {
        throw new Error(`It has ${files.size.toLocaleString("en")} files. A blueprint has at most ${mostFiles.toLocaleString("en")}.`);
    }
    // Scripts are compared by character codes and not by language, so their order is the same on
    // every computer.
    return {
        manifest: asManifest(await manifest()),
        scripts: [...files]
            .filter(([name]) => isScript(name))
            .toSorted(([one], [other]) => (one < other ? -1 : 1))
            .map(([name, read]) => ({ path: name, read })),
    };
}
