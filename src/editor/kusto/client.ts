import type { KustoService } from "../../../language/kusto/messages.ts";
import { monaco } from "../monaco.ts";
import type { Model } from "../scriptModels.ts";

/** The service as it answers from its worker. */
type Remote = { [Method in keyof KustoService]: (...args: Parameters<KustoService[Method]>) => Promise<ReturnType<KustoService[Method]>> };

interface Host {
    service: monaco.editor.MonacoWebWorker<Remote>;
    /** Settles only if the worker fails. */
    failure: Promise<never>;
}

let host: Host | undefined;

function startHost(): Host {
    // The build puts this file into the code editor's own directory.
    const worker = new Worker(new URL("editor/kustoWorker.js", document.baseURI), { name: "kusto" });
    const service = monaco.editor.createWebWorker<Remote>({ worker });
    const failure = new Promise<never>((_, reject) => {
        worker.addEventListener("error", ({ message }) => {
            if (host?.service === service) {
                host = undefined;
            }
            service.dispose();
            reject(new Error(`The Kusto language service crashed (${message}). It starts anew with the next change.`));
        });
    });
    return { service, failure };
}

/** Asks the language service about a script. Its worker starts with the first question; one that has failed is replaced. */
export async function askKusto<Answer>({ uri }: Model, question: (service: Remote, uri: string) => Promise<Answer>): Promise<Answer> {
    const { service, failure } = host ??= startHost();
    return Promise.race([failure, service.withSyncedResources([uri]).then((service) => question(service, uri.toString()))]);
}
