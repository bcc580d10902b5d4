import type { KustoService } from "../../../language/kusto/messages.ts";
import { monaco, type Model } from "../monaco.ts";

/** The language service, called through its worker. */
type Remote = { [Method in keyof KustoService]: (...args: Parameters<KustoService[Method]>) => Promise<ReturnType<KustoService[Method]>> };

interface Host {
    service: monaco.editor.MonacoWebWorker<Remote>;
    /** Functions that report a failure of the worker to everyone who is waiting for an answer. */
    waiting: Set<(failure: Error) => void>;
}

let host: Host | undefined;

function startHost(): Host {
    // The build puts this file into the editor's own directory.
    const worker = new Worker(new URL("editor/kustoWorker.js", document.baseURI), { name: "kusto" });
    const service = monaco.editor.createWebWorker<Remote>({ worker });
    const waiting = new Set<(failure: Error) => void>();
    worker.addEventListener("error", ({ message }) => {
        if (host?.service === service) {
            host = undefined;
        }
        service.dispose();
        const failure = new Error(
            `The Kusto language service ${message ? `crashed (${message})` : "could not be loaded"}. It restarts with the next change.`,
        );
        waiting.forEach((tell) => tell(failure));
    });
    return { service, waiting };
}

/** Asks the language service about a script. The first question starts its worker, and a failed worker is replaced. */
export async function askKusto<Answer>({ uri }: Model, question: (service: Remote, uri: string) => Promise<Answer>): Promise<Answer> {
    const { service, waiting } = (host ??= startHost());
    let tell!: (failure: Error) => void;
    // Each question has its own promise. A single shared one would keep every answer in memory as long as the worker runs.
    const failure = new Promise<never>((_, reject) => {
        tell = reject;
    });
    waiting.add(tell);
    try {
        return await Promise.race([failure, service.withSyncedResources([uri]).then((service) => question(service, uri.toString()))]);
    } finally {
        waiting.delete(tell);
    }
}
