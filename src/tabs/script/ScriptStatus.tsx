import { Check, CircleAlert } from "lucide-react";
import { useSyncExternalStore, type ReactNode } from "react";
import { scriptLanguages, type LanguageId } from "../../editor/languages.ts";
import { checkResult, goToError, onChecked } from "../../editor/checks.ts";
import { editor } from "../../editor/scriptEditor.ts";
import { setScriptLanguage, type Model } from "../../editor/scriptModels.ts";

interface Props {
    model: Model;
    language: LanguageId;
    setLanguage: (language: LanguageId) => void;
}

const onSelectionChanged = (listener: () => void): (() => void) => {
    const listening = [editor.onDidChangeCursorSelection(listener), editor.onDidChangeModel(listener)];
    return () => listening.forEach((listener) => listener.dispose());
};

function cursorText(): string {
    const selection = editor.getSelection();
    if (!selection) {
        return "";
    }
    const selected = editor.getModel()?.getValueLengthInRange(selection) ?? 0;
    const { positionLineNumber, positionColumn } = selection;
    return `Line ${positionLineNumber}, column ${positionColumn}${selected > 0 ? ` (${selected} selected)` : ""}`;
}

function Problems({ model }: { model: Model }): ReactNode {
    const result = useSyncExternalStore(onChecked, () => checkResult(model));
    if (!result) {
        return null;
    }
    if (result === "checking") {
        return <span>Checking…</span>;
    }
    if ("failure" in result) {
        return (
            <span className="status-failure" title={result.failure}>
                <CircleAlert />
                {result.failure}
            </span>
        );
    }
    if (result.errors === 0) {
        return (
            <span>
                <Check />
                No errors
            </span>
        );
    }
    return (
        <button type="button" className="status-errors" title="Go to the next error (F8)" onClick={() => goToError(1)}>
            <CircleAlert />
            {result.errors} {result.errors === 1 ? "error" : "errors"}
        </button>
    );
}

export function ScriptStatus({ model, language, setLanguage }: Props): ReactNode {
    const position = useSyncExternalStore(onSelectionChanged, cursorText);
    return (
        <footer className="script-status">
            <Problems model={model} />
            <span className="status-position">{position}</span>
            <select
                aria-label="Language"
                value={language}
                onChange={({ target }) => {
                    const chosen = target.value as LanguageId;
                    setScriptLanguage(model, chosen);
                    setLanguage(chosen);
                    // Or the next letters would choose a language.
                    editor.focus();
                }}
            >
                {Object.entries(scriptLanguages).map(([id, { name }]) => (
                    <option key={id} value={id}>
                        {name}
                    </option>
                ))}
            </select>
        </footer>
    );
}
