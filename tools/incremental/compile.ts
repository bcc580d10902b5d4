// `npm run grammars` compiles the grammars in language/incremental/grammars that have changed. It needs clang, wasm-ld and the header of
// the incremental parsing library: Debian's packages clang, lld and libtree-sitter-dev.
import { createHash } from "node:crypto";
import { mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { Grammar } from "../../language/incremental/grammars/grammar.ts";
import type { Dialect } from "../../language/incremental/grammars/index.ts";
import { mssql } from "../../language/incremental/grammars/mssql.grammar.ts";
import { mysql } from "../../language/incremental/grammars/mysql.grammar.ts";
import { oracle } from "../../language/incremental/grammars/oracle.grammar.ts";
import { postgres } from "../../language/incremental/grammars/postgres.grammar.ts";
import { sqlite } from "../../language/incremental/grammars/sqlite.grammar.ts";
import { root, run } from "../setup.mjs";
import { parserSource } from "./source.ts";

/**
 * The keys do more than select a grammar: they become part of the exported function's name and of
 * the file names. The `Record` type makes a missing dialect a type error.
 */
const grammars: Record<Dialect, Grammar> = { mssql, mysql, oracle, postgres, sqlite };

const folder = join(root, "language/incremental/grammars");

/** The grammar as a WebAssembly module that the incremental parsing library can load. */
export async function compileGrammar(name: Dialect): Promise<Buffer> {
    const workplace = mkdtempSync(join(tmpdir(), "grammar-"));
    try {
        writeFileSync(join(workplace, "parser.c"), parserSource(name, grammars[name]));
        // The library's header includes this one, but nothing here uses it.
        writeFileSync(join(workplace, "stdlib.h"), "");
        // Must suit a module that is loaded into another one: position-independent code, no
        // assumption of a standard library, and symbols hidden unless marked otherwise.
        const target = ["--target=wasm32-unknown-emscripten", "-ffreestanding", "-fPIC", "-fvisibility=hidden"];
        // `-I.` refers to the working directory, so the empty `stdlib.h` is found before the
        // system's, as `-idirafter` puts `/usr/include` last.
        await run("clang", [...target, "-Os", "-Wall", "-Werror", "-I.", `-I${folder}`, "-idirafter", "/usr/include", "-c", "parser.c"], {
            cwd: workplace,
        });
        // `--allow-undefined` leaves functions that the parser lacks as imports, to be supplied
        // when the module is loaded.
        await run(
            "wasm-ld",
            [
                "--experimental-pic",
                "-shared",
                "--no-entry",
                "--allow-undefined",
                "--strip-debug",
                `--export=tree_sitter_${name}`,
                "parser.o",
                "-o",
                "parser.wasm",
            ],
            { cwd: workplace },
        );
        return readFileSync(join(workplace, "parser.wasm"));
    } finally {
        rmSync(workplace, { recursive: true });
    }
}

/**
 * The same bytes give the same name, while a changed grammar gets a new URL, so a cached older
 * module is not used for it.
 */
export const fileNameOf = (name: Dialect, compiled: Buffer): string =>
    `${name}-${createHash("sha256").update(compiled).digest("hex").slice(0, 8)}.wasm`;

async function write(name: Dialect): Promise<void> {
    const bytes = await compileGrammar(name);
    const file = fileNameOf(name, bytes);
    // Reached only after compiling has succeeded, so a failure keeps the previous files. The
    // hyphen matters: `mysql-` matches the old module but not `mysql.ts`.
    readdirSync(folder)
        .filter((other) => other.startsWith(`${name}-`))
        .forEach((other) => rmSync(join(folder, other)));
    writeFileSync(join(folder, file), bytes);
    writeFileSync(
        join(folder, `${name}.ts`),
        `/** The URL of the compiled grammar. */\nexport default new URL("./${file}", import.meta.url).href;\n`,
    );
    console.log(`${file}: ${bytes.length} bytes`);
}

// True only when this module is the script being run; importing `compileGrammar` elsewhere writes
// nothing.
if (import.meta.url === pathToFileURL(process.argv[1]!).href) {
    // Running in parallel works because each dialect has its own temporary folder and its own
    // output files.
    await Promise.all((Object.keys(grammars) as Dialect[]).map(write));
}
