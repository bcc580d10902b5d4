import { basename, dirname } from "node:path";
import { z } from "zod";
import { placeInput } from "../ai-workspace/schemaTools.ts";
import { startDatabase } from "../connections/savedConnection.ts";
import { connectionBy } from "../mcp-server/connectionTools.ts";
import { createAreaClient, type Areas } from "../areaClient.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import { manifestName } from "../database-blueprint/databaseBlueprintTypes.ts";
import { DATABASE_BLUEPRINT_CHANNELS, type DatabaseBlueprintRequests } from "../database-blueprint/requests.ts";
import { wholePath } from "../files/folders.ts";
import { createAllowances } from "../mcp-server/allowances.ts";
import { asLine, asName, readsAndAsks, type AssistantGate } from "../mcp-server/assistantGate.ts";
import { placeOf } from "../mcp-server/assistantQueries.ts";
import { dataNotice, type ToolCall, type ToolTable } from "../mcp-server/toolTable.ts";

interface Surroundings {
    connections: Pick<ConnectionStore, "state">;
    gate: AssistantGate;
    areas: Areas;
}

/** The most of a script that is returned at once, in characters. */
const longestPart = 30_000;
const scriptsAtOnce = 500;

const pathInput = z.string().min(1).describe(`The full path of an archive (.zip), or of the file ${manifestName} in a folder`);

function blueprintPath(given: string): string {
    const path = wholePath(given);
    if (!/\.zip$/i.test(path) && basename(path) !== manifestName) {
        throw new Error(`${path} isn't a blueprint: give an archive that ends with .zip, or ${manifestName} in a folder.`);
    }
    return path;
}

const nameOf = (path: string): string => basename(basename(path) === manifestName ? dirname(path) : path);

/** Adds the tools for databases as files. */
export function registerBlueprintTools(tools: ToolTable, { connections, gate, areas }: Surroundings): void {
    const blueprints = createAreaClient<DatabaseBlueprintRequests>(areas, DATABASE_BLUEPRINT_CHANNELS);
    const allowances = createAllowances(gate);

    /** The user has allowed replacing an older blueprint, but not any other file with that name. */
    async function keepOthers(path: string, call: ToolCall): Promise<void> {
        try {
            await blueprints.look(call, path);
        } catch (error) {
            if ((error as NodeJS.ErrnoException).code !== "ENOENT") {
                throw new Error(`${path} already exists and isn't a blueprint, so nothing was written. Choose a new name.`, {
                    cause: error,
                });
            }
        }
    }

    tools.add({
        name: "write_blueprint",
        title: "Write a blueprint",
        description: `Writes a database as files for version control, a script for each object, once the user has allowed it.
Returns how many files there are, what couldn't be written, and which older files are now obsolete.`,
        input: {
            ...placeInput,
            path: pathInput,
            withRows: z
                .array(z.object({ schema: z.string().default(""), name: z.string().min(1) }))
                .default([])
                .describe("Tables whose rows are included"),
        },
        reads: false,
        destroys: true,
        async run({ connection: id, database, path: given, withRows }, call) {
            const connection = await connectionBy(connections, id);
            const path = blueprintPath(given);
            const rows = withRows.map(({ schema, name }) => (schema === "" ? name : `${schema}.${name}`));
            const change = {
                title: `Let the assistant write a blueprint of ${database ? asName(database) : (startDatabase(connection) ?? connection.name)}?`,
                where: `${connection.name} is only read from. This will be written:`,
                button: "Write it",
                shown: [
                    path,
                    rows.length > 0 ? `With the rows of ${rows.join(", ")}` : "Without rows",
                    "Files of an older one will be replaced.",
                ]
                    .map(asLine)
                    .join("\n"),
                text: `Write a blueprint to ${path}`,
                isQuery: true,
            };
            return gate.change(readsAndAsks(placeOf({ connection }, database)), call, change, async () => {
                await keepOthers(path, call);
                const send = (share: number): void => call.progress(share, 1, "Writing");
                const written = await blueprints.write({ signal: call.signal, send }, { connection: id, database }, withRows, path);
                allowances.allow({ id: path }, call);
                const { files, missing, obsolete } = written;
                const text = [
                    `${files} files are in ${path}.`,
                    ...missing,
                    ...(obsolete.length > 0 ? [`Their objects no longer exist: ${obsolete.join(", ")}. The files are still there.`] : []),
                ].join("\n");
                return { answer: { text, data: { ...written } } };
            });
        },
    });

    tools.add({
        name: "read_blueprint",
        title: "Read a blueprint",
        description: `Lists the scripts of a blueprint, or reads one of them. The user allows each blueprint once.
Returns the scripts' paths, or ${longestPart} characters of a script at most. ${dataNotice}`,
        input: {
            path: pathInput,
            script: z.string().optional().describe("The path of a script; leave it out for the list"),
            skip: z.number().int().min(0).default(0).describe("Scripts of the list, or characters of the script, that you have already"),
        },
        reads: true,
        run({ path: given, script, skip }, call) {
            const path = blueprintPath(given);
            const place = { id: path, name: nameOf(path) };
            const question = {
                title: `Let the assistant read the blueprint ${asName(place.name)}?`,
                where: "It may also contain rows. This will be read:",
                shown: asLine(path),
            };
            return allowances.read(place, call, question, async () => {
                const { engine, scripts } = await blueprints.look(call, path);
                if (script === undefined) {
                    const shown = scripts.slice(skip, skip + scriptsAtOnce);
                    const more = scripts.length - skip - shown.length;
                    const note = more > 0 ? [`${more} more: ask again with skip ${skip + shown.length}.`] : [];
                    return { text: [...shown, ...note].join("\n") || "None.", data: { engine, scripts: shown } };
                }
                if (!scripts.includes(script)) {
                    throw new Error(`This blueprint has no script ${script}. Without "script" you get the list.`);
                }
                const text = await blueprints.script(call, path, script);
                const part = text.slice(skip, skip + longestPart);
                const rest = text.length - skip - part.length;
                const note = rest > 0 ? `\n\n${rest} more characters: ask again with skip ${skip + part.length}.` : "";
                return { text: part + note, data: { script, text: part } };
            });
        },
    });
}
