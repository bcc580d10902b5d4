import { monaco, type Model } from "./monaco.ts";

interface TextClient {
    update(document: string, text: string): void;
    close(document: string): void;
}

/**
 * Returns a function that sends a script's text to a worker's client if it has changed. That function returns the client's name for the
 * script.
 */
export function createTextKeeper(client: TextClient): (model: Model) => string {
    const versions = new WeakMap<Model, number>();
    monaco.editor.onWillDisposeModel((model) => {
        if (versions.has(model)) {
            client.close(model.uri.toString());
        }
    });
    return (model) => {
        const document = model.uri.toString();
        if (versions.get(model) !== model.getVersionId()) {
            versions.set(model, model.getVersionId());
            client.update(document, model.getValue());
        }
        return document;
    };
}
