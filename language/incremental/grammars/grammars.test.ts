/*
 * Compiles each dialect's grammar again and compares the result with the committed file, so that a
 * changed grammar can't be forgotten.
 */
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { basename } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";
import { compileGrammar, fileNameOf } from "../../../tools/incremental/compile.ts";
import { grammarLocators, type Dialect } from "./index.ts";

const committedFile = async (name: Dialect): Promise<string> => fileURLToPath((await grammarLocators[name]()).default);

/** Another compiler version produces different bytes from the same grammar. CI has the right one. */
async function hasSameCompiler(): Promise<boolean> {
    // Without clang there is no output, and the word `none` is searched for instead.
    const [version = "none"] = /\d+\.\d+\.\d+/.exec(spawnSync("clang", ["--version"], { encoding: "utf8" }).stdout ?? "") ?? [];
    return readFileSync(await committedFile("mssql")).includes(version);
}

// CI runs this whatever its compiler, so a wrong version there fails instead of skipping the test.
test.runIf(process.env.CI || (await hasSameCompiler()))("the compiled grammars match their sources", async () => {
    for (const name of Object.keys(grammarLocators) as Dialect[]) {
        const file = await committedFile(name);
        const compiled = await compileGrammar(name);
        // The name is derived from the compiled bytes, so an outdated file already fails here,
        // with the hint.
        expect(basename(file), "run npm run grammars to compile them").toBe(fileNameOf(name, compiled));
        expect(compiled.equals(readFileSync(file))).toBe(true);
    }
});
