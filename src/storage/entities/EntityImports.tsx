/*
 * Shows a line for each import into one table, with its progress and the buttons that fit its
 * state. The list comes from a shared source covering all tables, which is followed from the first
 * render on. The buttons only send requests to the back end, and the line changes when the list
 * does.
 */
import { useEffect, type ReactNode } from "react";
import { nameOfPath } from "../../files/paths.ts";
import { Icon } from "../../pieces/Icon.tsx";
import { Ring, Track } from "../../pieces/Signs.tsx";
import { followEntityImports, useEntityImports } from "./importEntities.tsx";
import { entityRequests } from "./entityRequests.ts";

/** Imports into this table that are running or can be resumed. */
export function EntityImports({ account, table }: { account: string; table: string }): ReactNode {
    const { imports } = useEntityImports();
    useEffect(followEntityImports, []);
    // Both have to match, since two accounts can have tables of the same name.
    return imports
        .filter((one) => one.account === account && one.table === table)
        .map(({ id, state, file, done, of, why }) => {
            // With 2,000 of 10,000 done, the text is "2,000 of 10,000" and the track below gets
            // 0.2.
            const share = `${done.toLocaleString("en")} of ${of.toLocaleString("en")}`;
            // Every state other than "running" is shown as stopped and can be continued. A reason
            // in `why` makes it look like a failure, otherwise it is just waiting.
            return state === "running" ? (
                <div key={id} className="entity-import" role="status">
                    <Ring />
                    <span>
                        Importing {nameOfPath(file)}: {share}. {why}
                    </span>
                    <Track share={done / of} label={`Import of ${nameOfPath(file)}`} />
                    <span className="push" />
                    <button type="button" className="plain-button" onClick={() => void entityRequests.stopImport(id)}>
                        Stop
                    </button>
                </div>
            ) : (
                <div key={id} className="entity-import" role="status">
                    <Icon name={why === undefined ? "waiting" : "failed"} />
                    <span>
                        The import of {nameOfPath(file)} has stopped at {share}. {why}
                    </span>
                    <span className="push" />
                    <button type="button" className="plain-button" onClick={() => void entityRequests.forgetImport(id)}>
                        Forget it
                    </button>
                    <button type="button" className="push-button" onClick={() => void entityRequests.goOnWithImport(id)}>
                        Continue
                    </button>
                </div>
            );
        });
}
