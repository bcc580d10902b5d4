import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { replaceFile } from "../../desktop/safeFiles.ts";
import { explained } from "../files/problems.ts";
import { createZipFile } from "../results-export/zipFile.ts";
import { dataFolder, gitRulesName, type BlueprintFile, type WrittenBundle } from "./databaseBlueprintTypes.ts";
import { blueprintFolders } from "./objectPaths.ts";

/** Other users may read the files, since they are meant for a team. */
const forAll = 0o644;

export const isArchive = (path: string): boolean => /\.zip$/i.test(path);

async function writeArchive(files: AsyncIterable<BlueprintFile>, path: string): Promise<number> {
    let count = 0;
    await replaceFile(
        path,
        async (file) => {
            const zip = createZipFile(file);
            for await (const { path: name, text } of files) {
                const entry = zip.entry(name);
                await entry.write(text);
                await entry.end();
                count++;
            }
            await zip.end();
        },
        forAll,
    );
    return count;
}

/** The scripts in a blueprint's own folders. Scripts outside them aren't part of it. */
export async function scriptsIn(folder: string): Promise<string[]> {
    const found = await Promise.all(
        [...blueprintFolders, dataFolder].map(async (name) =>
            (await readdir(join(folder, name)).catch(() => [])).filter((file) => file.endsWith(".sql")).map((file) => `${name}/${file}`),
        ),
    );
    return found.flat().toSorted();
}

async function writeFile(file: string, text: string): Promise<void> {
    try {
        await explained(file, async () => {
            await mkdir(dirname(file), { recursive: true });
            await replaceFile(file, text, forAll);
        });
    } catch (error) {
        // The files before this one have already been written.
        const { message } = error as Error;
        throw Object.assign(error as Error, { message: message.replace(/ Nothing was changed\.$/, "") });
    }
}

/** Writes a blueprint to an archive, or to the folder of its manifest. Files that haven't changed aren't touched. */
export async function writeBundle(files: AsyncIterable<BlueprintFile>, path: string): Promise<WrittenBundle> {
    if (isArchive(path)) {
        return { files: await explained(path, () => writeArchive(files, path)), obsolete: [] };
    }
    const folder = dirname(path);
    const [first] = existsSync(path) ? [] : await scriptsIn(folder);
    if (first !== undefined) {
        throw new Error(
            `${folder} has scripts that belong to no blueprint, ${first} among them, and they might be replaced. Choose another folder.`,
        );
    }
    const written = new Set<string>();
    for await (const { path: name, text } of files) {
        const file = join(folder, name);
        written.add(name);
        if (name === gitRulesName && existsSync(file)) {
            // It may have rules for other files, too.
            continue;
        }
        if ((await readFile(file, "utf8").catch(() => undefined)) !== text) {
            await writeFile(file, text);
        }
    }
    return { files: written.size, obsolete: (await scriptsIn(folder)).filter((name) => !written.has(name)) };
}

/** Removes files that `writeBundle` has reported as obsolete. */
export async function removeObsolete(path: string, obsolete: readonly string[]): Promise<void> {
    const known = new Set(await scriptsIn(dirname(path)));
    await Promise.all(obsolete.filter((name) => known.has(name)).map((name) => rm(join(dirname(path), name), { force: true })));
}
