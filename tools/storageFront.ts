/*
 * Gives doubles of a storage service a local server whose handler either answers a request itself
 * or hands it to passOn. A handler reports a failure by rejecting, with a Refusal or with an error
 * from the emulator, and startFront turns that into an error answer. This needs response headers
 * that haven't been sent yet.
 */
import { createServer, request as sendOn, type IncomingMessage, type OutgoingHttpHeaders, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

/** An answer that a double gives itself. */
export interface FrontAnswer {
    status: number;
    headers?: OutgoingHttpHeaders;
    body?: Buffer | string;
}

/** An error that the service returns. */
export class Refusal extends Error {
    public readonly status: number;
    public readonly code: string;

    public constructor(status: number, code: string) {
        super(code);
        this.status = status;
        this.code = code;
    }
}

const entities: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;" };
export const asXml = (value: string): string => value.replaceAll(/[&<>]/g, (sign) => entities[sign]!);

/** Forwards a request to the emulator's port. */
export function passOn(
    port: number,
    request: IncomingMessage,
    response: ServerResponse,
    onAnswer: (answer: IncomingMessage) => void,
): void {
    const { method, headers, url } = request;
    // The headers go on unchanged, including the host that the client named. Nothing is written to
    // the response here, so onAnswer has to do it.
    const onward = sendOn(`http://127.0.0.1:${port}${url}`, { method, headers }, onAnswer);
    // If the emulator can't be reached, the client's connection is cut instead of left waiting.
    request.pipe(onward.on("error", () => response.destroy()));
}

/** Starts a server on a free port that reports errors as Azure does. */
export async function startFront(
    answer: (request: IncomingMessage, response: ServerResponse) => Promise<void>,
    form: "xml" | "json" = "xml",
): Promise<{ port: number; end: () => Promise<void> }> {
    const server = createServer((request, response) => {
        answer(request, response).catch((error: Error) => {
            // Errors of the emulator are passed on.
            const { statusCode = 500, code: own = "InternalError" } = error as { statusCode?: number; code?: string };
            // An error with neither field, such as a plain TypeError, becomes a 500 with
            // InternalError.
            const { status, code } = error instanceof Refusal ? error : { status: statusCode, code: own };
            response.writeHead(status, { "content-type": `application/${form}`, "x-ms-error-code": code });
            const body =
                form === "json"
                    ? JSON.stringify({ error: { code, message: error.message } })
                    : `<?xml version="1.0"?><Error><Code>${code}</Code><Message>${asXml(error.message)}</Message></Error>`;
            // An answer to HEAD has no body, so the client learns the code from the header alone.
            response.end(request.method === "HEAD" ? undefined : body);
        });
    });
    await new Promise<void>((resolve) => {
        server.listen(0, "127.0.0.1", resolve);
    });
    return {
        port: (server.address() as AddressInfo).port,
        async end() {
            // close calls back once no connection is left, so those still open are ended first.
            server.closeAllConnections();
            await new Promise((resolve) => {
                server.close(resolve);
            });
        },
    };
}
