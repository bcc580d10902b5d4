import { createHash } from "node:crypto";
import { createReadStream, readFileSync, readdirSync } from "node:fs";
import { extname, join, sep } from "node:path";
import { Readable } from "node:stream";

const contentTypes: Record<string, string> = {
    ".css": "text/css; charset=utf-8",
    ".html": "text/html; charset=utf-8",
    ".js": "text/javascript; charset=utf-8",
    ".json": "application/json",
    ".png": "image/png",
    ".svg": "image/svg+xml",
    ".ttf": "font/ttf",
    ".wasm": "application/wasm",
    ".woff2": "font/woff2",
};

export interface PageFile {
    open: () => Readable;
    headers: Record<string, string>;
}

/** The page may run its own files and inline scripts, and talk to nobody but the back end. */
function contentSecurityPolicy(html: string): string {
    // Browsers hash inline scripts with these line ends, whatever the file has.
    const scripts = [...html.replaceAll("\r\n", "\n").matchAll(/<script>([\s\S]*?)<\/script>/g)].map(
        ([, script]) => `'sha256-${createHash("sha256").update(script!).digest("base64")}'`,
    );
    return [
        "default-src 'self'",
        `script-src 'self' 'wasm-unsafe-eval' ${scripts.join(" ")}`,
        // The code editor writes its colours and positions as styles.
        "style-src 'self' 'unsafe-inline'",
        "img-src 'self' data: blob:",
        "font-src 'self' data:",
        "object-src 'none'",
        "base-uri 'none'",
        "form-action 'none'",
        "frame-ancestors 'none'",
    ].join("; ");
}

/** A framed page runs its own scripts, as a stranger to the window: it can't read the window and can't connect to anything. */
const framedPolicy =
    "sandbox allow-scripts; default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; frame-ancestors 'self'";

/**
 * The files of a built page by the address that each is requested with, `/` being its `index.html`. `framed` are complete pages that the
 * window shows in frames, by their addresses.
 */
export function pageFiles(folder: string, framed: Record<string, string> = {}): Map<string, PageFile> {
    const files = new Map<string, PageFile>();
    for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
        if (entry.isFile()) {
            const path = join(entry.parentPath, entry.name);
            const address = `/${path
                .slice(folder.length + 1)
                .split(sep)
                .join("/")}`;
            files.set(address, {
                open: () => createReadStream(path),
                headers: {
                    "Content-Type": contentTypes[extname(path)] ?? "application/octet-stream",
                    // The build puts a hash of the content into the names below /assets/.
                    "Cache-Control": address.startsWith("/assets/") ? "max-age=31536000, immutable" : "no-cache",
                },
            });
        }
    }
    const start = files.get("/index.html");
    if (!start) {
        throw new Error(`There is no page in ${folder}; build it first.`);
    }
    const policy = contentSecurityPolicy(readFileSync(join(folder, "index.html"), "utf8"));
    // Workers follow their own file's policy, not the page's.
    files.forEach(({ headers }) => {
        headers["Content-Security-Policy"] = policy;
    });
    files.set("/", start);
    for (const [address, text] of Object.entries(framed)) {
        files.set(address, {
            open: () => Readable.from([text]),
            headers: { "Content-Type": contentTypes[".html"]!, "Cache-Control": "no-cache", "Content-Security-Policy": framedPolicy },
        });
    }
    return files;
}
