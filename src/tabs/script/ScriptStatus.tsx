/*
 * Shows the line below a script: the outcome of the syntax check, a notice when the file has
 * changed on disk, the cursor position and the language. Position and check result live outside
 * React, in the editor and the checker, and are read through `useSyncExternalStore`. File and
 * language come from the tab's state.
 */
import { useSyncExternalStore, type ReactNode } from "react";
import { checkResult, onChecked, type CheckResult } from "../../editor/checks.ts";
import { setLanguage } from "../../editor/editing.ts";
import { scriptLanguages, type LanguageId } from "../../editor/languages.ts";
import { openModelOf } from "../../editor/scriptModels.ts";
import { editorOf, onScriptView } from "../../editor/shownScripts.ts";
import { nameOfPath } from "../../files/paths.ts";
import { CommandButton } from "../../pieces/buttons.tsx";
import { Icon } from "../../pieces/Icon.tsx";
import { MenuButton, type MenuEntries } from "../../pieces/menus.tsx";
import { counted } from "../../pieces/shownTimes.ts";
import type { TabProps } from "../tabKind.ts";
import type { ScriptState } from "./scriptTab.tsx";

/**
 * Describes the cursor of the editor that shows the script, or returns "" if there is no editor or
 * selection. Being a string, the result compares equal between calls until the text really
 * differs, as `useSyncExternalStore` needs.
 */
function positionIn(id: string): string {
    const editor = editorOf(id);
    const selection = editor?.getSelection();
    if (!selection) {
        return "";
    }
    const selected = editor?.getModel()?.getValueLengthInRange(selection) ?? 0;
    const { positionLineNumber, positionColumn } = selection;
    return `Line ${positionLineNumber}, column ${positionColumn}${selected > 0 ? ` (${selected} selected)` : ""}`;
}

function resultOf(id: string): CheckResult | undefined {
    const model = openModelOf(id);
    return model && checkResult(model);
}

function Problems({ id, language }: { id: string; language: LanguageId }): ReactNode {
    // The result must stay the same object until a change is announced, because React compares it
    // by identity and would otherwise keep rendering.
    const result = useSyncExternalStore(onChecked, () => resultOf(id));
    if (!result) {
        return null;
    }
    if (result === "checking") {
        return <span>Checking…</span>;
    }
    // The string "checking" has to be handled before this, since `in` throws on a string.
    if ("failure" in result) {
        return (
            <span className="status-failure" data-hint={result.failure}>
                <Icon name="failed" />
                {result.failure}
            </span>
        );
    }
    const { errors, unchecked } = result;
    if (language === "sqlite" && errors === 0) {
        // No parser covers SQLite completely, so this never claims that a script has no errors.
        return null;
    }
    // Errors and unchecked statements are shown side by side. With 0 errors and 2 unchecked
    // statements, the text is "No syntax errors found" without the tick, followed by the count of
    // 2. The tick and the firm wording need both numbers to be 0.
    return (
        <>
            {errors > 0 ? (
                <span className="status-errors">
                    <CommandButton command="nextError" icon="failed">
                        {counted(errors, "error")}
                    </CommandButton>
                </span>
            ) : (
                <span>
                    {unchecked === 0 && <Icon name="done" />}
                    No syntax errors{unchecked > 0 && " found"}
                </span>
            )}
            {unchecked > 0 && (
                <span data-hint="They contain SQL the parser doesn't know or text in another language, or come after hundreds of errors">
                    {counted(unchecked, "statement")} not fully checked
                </span>
            )}
        </>
    );
}

export function ScriptStatus({ id, state }: TabProps<ScriptState>): ReactNode {
    const position = useSyncExternalStore(onScriptView, () => positionIn(id));
    const languages = (): MenuEntries =>
        Object.entries(scriptLanguages).map(([language, { name }]) => ({
            label: name,
            isChosen: language === state.language,
            // The keys of `scriptLanguages` are the language ids, but `Object.entries` types them
            // as plain strings.
            run: () => setLanguage(id, language as LanguageId),
        }));
    return (
        <footer className="script-status">
            <Problems id={id} language={state.language} />
            {state.file?.isOutdated && (
                <button
                    type="button"
                    className="status-pending"
                    data-hint={`Another program has changed or removed ${nameOfPath(state.file.path)}. See the differences, and choose`}
                    onClick={() => void import("./scriptFiles.tsx").then(({ settleFile }) => settleFile(id))}
                >
                    <Icon name="warning" />
                    Changed on disk
                </button>
            )}
            <span className="status-position">{position}</span>
            <MenuButton entries={languages} align="end">
                <button type="button" aria-label={`Language: ${scriptLanguages[state.language].name}`} data-hint="Change the language">
                    {scriptLanguages[state.language].name}
                </button>
            </MenuButton>
        </footer>
    );
}
