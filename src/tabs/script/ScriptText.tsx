import { use, useLayoutEffect, useRef, type ReactNode } from "react";
import * as editing from "../../editor/editing.ts";
import type { Model } from "../../editor/monaco.ts";
import type { LanguageId } from "../../editor/languages.ts";
import { scriptModel, setScriptLanguage } from "../../editor/scriptModels.ts";
import { showScript } from "../../editor/shownScripts.ts";
import "../../editor/statementMarks.ts";
import type { MenuEntries } from "../../pieces/menus.tsx";
import { commandEntries } from "../../workspace/commandEntries.ts";
import type { TabProps } from "../tabKind.ts";
import { offerEditing, scriptMenu } from "./scriptCommands.ts";
import { followScriptContent } from "./scriptContent.ts";
import { watchScriptFiles } from "./scriptFileWatch.ts";
import type { ScriptState } from "./scriptTab.tsx";

offerEditing(editing);
followScriptContent();
watchScriptFiles();

const menu = (): MenuEntries => commandEntries(scriptMenu);

function LoadedText({ id, model, language }: { id: string; model: Model; language: LanguageId }): ReactNode {
    const host = useRef<HTMLDivElement>(null);
    // The text may have started loading when the tab had another language.
    useLayoutEffect(() => setScriptLanguage(model, language), [model, language]);
    useLayoutEffect(() => showScript(host.current!, id, model, menu), [id, model]);
    return <div className="script-host" data-region="content" data-focus ref={host} />;
}

/** Uses no hook except `use`: React renders this component again as soon as the model is there, and that render calls no hooks. */
export function ScriptText({ id, state }: TabProps<ScriptState>): ReactNode {
    const model = scriptModel(id, state.language);
    return <LoadedText id={id} model={model instanceof Promise ? use(model) : model} language={state.language} />;
}
