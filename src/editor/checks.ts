import type { ScriptError } from "../../grammars/common/parse.ts";
import { monaco, type Model } from "./monaco.ts";
import { isShownOnly } from "./shownText.ts";

/** An error and its place, in UTF-16 units. */
export type ErrorInText = Pick<ScriptError, "message" | "start" | "end">;

/** The errors of a check, and the number of statements that couldn't be fully checked. Null for a text that has changed since. */
type Findings = { errors: ErrorInText[]; unchecked?: number } | null;

/** The state of a text's check: its counts, why it failed, or that it is taking long. */
export type CheckResult = { errors: number; unchecked: number } | { failure: string } | "checking";

/** In milliseconds. Long enough that nothing is marked in the middle of a word. */
const pauseAfterTyping = 400;
/** In milliseconds. Until then, the result for the previous text stays. */
const longCheck = 1000;
/** Thousands of error marks help nobody, and drawing them takes time. */
const mostMarks = 500;

const results = new WeakMap<Model, CheckResult>();
const listeners = new Set<() => void>();

function setResult(model: Model, result: CheckResult | undefined): void {
    if (result) {
        results.set(model, result);
    } else {
        results.delete(model);
    }
    listeners.forEach((listener) => listener());
}

/** Returns undefined if the language has no checks, or the text hasn't been checked yet. */
export const checkResult = (model: Model): CheckResult | undefined => results.get(model);

export function onChecked(listener: () => void): () => void {
    listeners.add(listener);
    return () => listeners.delete(listener);
}

function markOf(model: Model, { message, start, end }: ErrorInText): monaco.editor.IMarkerData {
    const from = model.getPositionAt(start);
    const to = model.getPositionAt(Math.max(end, start + 1));
    return {
        severity: monaco.MarkerSeverity.Error,
        message,
        startLineNumber: from.lineNumber,
        startColumn: from.column,
        endLineNumber: to.lineNumber,
        endColumn: to.column,
    };
}

/** Marks the errors in every script of a language, shortly after its text has changed. */
export function checkScripts(languageId: string, findingsOf: (model: Model) => Promise<Findings>): void {
    async function check(model: Model): Promise<void> {
        const version = model.getVersionId();
        const isOurs = (): boolean => !model.isDisposed() && model.getLanguageId() === languageId;
        const takingLong = setTimeout(() => isOurs() && setResult(model, "checking"), longCheck);
        let findings: Findings = { errors: [] };
        let failure: string | undefined;
        try {
            findings = await findingsOf(model);
        } catch (error) {
            failure = (error as Error).message;
        }
        clearTimeout(takingLong);
        // If the text has changed in the meantime, it will be checked again.
        if (findings && isOurs() && model.getVersionId() === version) {
            const { errors, unchecked = 0 } = findings;
            monaco.editor.setModelMarkers(
                model,
                languageId,
                errors.slice(0, mostMarks).map((error) => markOf(model, error)),
            );
            setResult(model, failure === undefined ? { errors: errors.length, unchecked } : { failure });
        }
    }

    function watch(model: Model): void {
        let timer: ReturnType<typeof setTimeout> | undefined;
        const changing = model.onDidChangeContent(() => {
            clearTimeout(timer);
            timer = setTimeout(check, pauseAfterTyping, model);
        });
        const leaving = monaco.editor.onDidChangeModelLanguage(({ model: changed }) => {
            if (changed === model) {
                stop();
                monaco.editor.setModelMarkers(model, languageId, []);
                setResult(model, undefined);
            }
        });
        const disposing = model.onWillDispose(stop);
        function stop(): void {
            clearTimeout(timer);
            [changing, leaving, disposing].forEach((listening) => listening.dispose());
        }
        void check(model);
    }

    const watchIfOurs = (model: Model): void => {
        if (model.getLanguageId() === languageId && !isShownOnly(model)) {
            watch(model);
        }
    };
    monaco.editor.getModels().forEach(watchIfOurs);
    monaco.editor.onDidCreateModel(watchIfOurs);
    monaco.editor.onDidChangeModelLanguage(({ model }) => watchIfOurs(model));
}
