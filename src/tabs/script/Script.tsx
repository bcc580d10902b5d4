/*
 * Lays out a script tab: the bar on top, then the text with the results below it in a split, and
 * the status line at the bottom. The parts share the tab's props, and the tab's id connects them
 * to its session. Results appear once the session has a run; until then the lower part may show a
 * welcome.
 */
import { useEffect, type ReactNode } from "react";
import { learnDatabase } from "../../metaInfo/databaseNames.ts";
import { Split } from "../../pieces/Split.tsx";
import { Results } from "../../results/Results.tsx";
import { Welcome } from "../../sample-shop/Welcome.tsx";
import { useSession } from "../../sessions/sessionStore.ts";
import { useEmbedAutoConnect } from "../../sessions/useEmbedAutoConnect.ts";
import { titleOf, useWorkspaceStore } from "../../stores/workspaceStore.ts";
import type { TabProps } from "../tabKind.ts";
import "./keptDatabase.ts";
import { goToStatement, lineOf } from "./runMarks.ts";
import { ScriptBar } from "./ScriptBar.tsx";
import { ScriptStatus } from "./ScriptStatus.tsx";
import { ScriptText } from "./ScriptText.tsx";
import type { ScriptState } from "./scriptTab.tsx";

export default function Script(props: TabProps<ScriptState>): ReactNode {
    const { id, state, setState } = props;
    // Selects a string, so the component renders again only when the title itself changes. A tab
    // that is already gone gives "".
    const title = useWorkspaceStore(({ getTab }) => {
        const tab = getTab(id);
        return tab ? titleOf(tab) : "";
    });
    const hasRun = useSession(id, (session) => session.state.run !== undefined);
    useEmbedAutoConnect(id, state.connectsAtOnce ? state.connection : undefined, state.database);
    // Clears the request to connect once it has been passed on above, so that showing the tab
    // again later does not connect by itself.
    useEffect(() => {
        if (state.connectsAtOnce) {
            setState({ ...state, connectsAtOnce: false });
        }
    }, [id, state, setState]);
    // Joins phase and database into one string, which makes the effect below run again when either
    // changes.
    const session = useSession(id, ({ state }) => `${state.phase} ${state.database}`);
    useEffect(() => learnDatabase(id), [id, session]);
    return (
        <div className="script">
            <ScriptBar {...props} />
            <Split name="results" direction="column" sized="last" size={360} least={100} leastRest={80} label="Height of the results">
                <ScriptText {...props} />
                {hasRun ? (
                    <Results
                        owner={id}
                        name={title}
                        lineOf={(...place) => lineOf(id, ...place)}
                        goTo={(...place) => goToStatement(id, ...place)}
                    />
                ) : (
                    state.isFirstLook && <Welcome />
                )}
            </Split>
            <ScriptStatus {...props} />
        </div>
    );
}
