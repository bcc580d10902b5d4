import { lazy } from "react";
import { isEngineId } from "../../language/engines.ts";
import { useWorkspaceStore } from "../stores/workspaceStore.ts";
import type { TabKind, TabSigns } from "../tabs/tabKind.ts";
import { completed, currentDraft, nameOf, newDraft, serverText, type ConnectionFormState } from "./connectionDraft.ts";
import { saveDraft, useFormWork } from "./connectionForms.ts";
import { connectionOf, useConnection } from "./connectionStore.ts";

/** Returns the same text for equal connections, regardless of the order of their properties. */
const textOf = (connection: object): string =>
    JSON.stringify(Object.entries(connection).toSorted(([one], [other]) => (one < other ? -1 : 1)));

function useFormSigns(id: string, state: ConnectionFormState): TabSigns {
    const saved = useConnection(state.draft.id);
    const draft = currentDraft(state, saved);
    const { trial } = useFormWork(id);
    const isUntouched = saved ? textOf(completed(draft)) === textOf(completed(saved)) : Object.keys(draft).length === 2;
    const isRunning = trial !== undefined && trial.diagnosis === undefined;
    return {
        engine: draft.engine,
        place: saved ? (draft.file ?? serverText(draft)) : nameOf(draft),
        isConnected: false,
        mark: isRunning ? "running" : isUntouched ? undefined : "changed",
    };
}

const ConnectionForm = lazy(() => import("./ConnectionForm.tsx"));

export const connectionTab: TabKind<ConnectionFormState> = {
    name: "Connection",
    icon: "connection",
    // A getter, since each new connection needs its own id.
    get beginnings() {
        return [{ label: "Connection…", state: { draft: newDraft("pgsql") } }];
    },
    restore(stored) {
        const { draft, base } = (stored ?? {}) as Partial<ConnectionFormState>;
        return typeof draft?.id === "string" && isEngineId(draft.engine) ? { draft, base } : { draft: newDraft("pgsql") };
    },
    useSigns: useFormSigns,
    commands: {
        saveConnection: {
            label: "Save the connection",
            keys: ["Ctrl+S"],
            run(id) {
                // An address that was typed into the server field is read when the field is left.
                const field = document.activeElement as HTMLElement;
                field.blur();
                field.focus();
                const state = useWorkspaceStore.getState().getTab(id)!.state as ConnectionFormState;
                void saveDraft(id, currentDraft(state, connectionOf(state.draft.id)));
            },
        },
    },
    render: (props) => <ConnectionForm {...props} />,
};
