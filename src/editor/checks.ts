import type { ScriptError } from "../../grammars/common/parse.ts";
import { monaco, type Model } from "./monaco.ts";
import { isShownOnly } from "./shownText.ts";

/** An error and where it stands, in UTF-16 units. */
export type ErrorInText = Pick<ScriptError, "message" | "start" | "end">;

/** What a check has found, and how many statements it could not judge whole; nothing for a text that has been overtaken. */
type Findings = { errors: ErrorInText[]; unchecked?: number } | null;

/** What is known of a text: what its check has counted, why it could not be checked, or that this takes its time. */
export type CheckResult = { errors: number; unchecked: number } | { failure: string } | "checking";

/** In milliseconds; long enough that nobody is corrected in the middle of a word. */
const pauseAfterTyping = 400;
/** In milliseconds; up to then the result for the text before stands. */
const longCheck = 1000;
/** An error mark for each of thousands of lines tells nobody anything, and drawing them takes time. */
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

/** Nothing for a text of a language that isn't checked, or not yet. */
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

/** Marks the errors of every script of a language, a moment after its text has changed. */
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
        // A text that has changed meanwhile is about to be checked again.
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
