import { lazy } from "react";
import { isLanguageId, scriptLanguages, type LanguageId } from "../../editor/languages.ts";
import type { TabKind } from "../tabKind.ts";
import { scriptCommands } from "./scriptCommands.ts";

export interface ScriptState {
    language: LanguageId;
}

const Script = lazy(() => import("./Script.tsx"));

export const scriptTab: TabKind<ScriptState> = {
    name: "Script",
    icon: "script",
    beginnings: Object.entries(scriptLanguages).map(([language, { name }]) => ({
        label: `${name} script`,
        state: { language: language as LanguageId },
    })),
    restore(stored) {
        const { language } = (stored ?? {}) as { language?: unknown };
        return { language: isLanguageId(language) ? language : "tsql" };
    },
    useSigns: (_, { language }) => ({ place: scriptLanguages[language].name }),
    commands: scriptCommands,
    render: (props) => <Script {...props} />,
};
