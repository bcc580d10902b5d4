/*
 * Shows the name of the chosen program as a button, and reads the list of programs from the
 * database whenever it is clicked. The list then opens in a finder dialog, and the entry that is
 * run hands its unit to `choose`. A failed request ends in a toast, and the dialog stays closed.
 */
import { useState, type ReactNode } from "react";
import type { UnitName } from "../../backend/oracle-debugger/ipcTypesSession.ts";
import { FinderDialog, FinderList } from "../pieces/FinderDialog.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { tell } from "../pieces/toasts.tsx";
import { debuggerRequests } from "./debuggerStore.ts";

interface Props {
    connection: string;
    database: string | undefined;
    unit: UnitName | undefined;
    disabled: boolean;
    choose: (unit: UnitName) => void;
}

/** The name of the program to debug, as a button that opens the list of all programs. */
export function UnitButton({ connection, database, unit, disabled, choose }: Props): ReactNode {
    // One value for three situations: undefined while closed, "reading" while the request runs,
    // and an array while the dialog is open. Closing the dialog drops the list, so it can't become
    // stale.
    const [units, setUnits] = useState<UnitName[] | "reading">();
    async function open(): Promise<void> {
        setUnits("reading");
        try {
            // An empty array opens the dialog, too, as only the kind of value is tested.
            setUnits(await debuggerRequests.units(connection, database));
        } catch (error) {
            // Without this, the ring would keep turning after a failure.
            setUnits(undefined);
            tell((error as Error).message, { failed: true });
        }
    }
    return (
        <>
            <button type="button" className="connection" data-hint="Debug another program" disabled={disabled} onClick={() => void open()}>
                <Icon name="package" />
                <span>{unit?.name ?? "Choose a program"}</span>
                {units === "reading" ? <Ring label="Reading the programs" /> : <Icon name="choose" />}
            </button>
            {Array.isArray(units) && (
                <FinderDialog close={() => setUnits(undefined)}>
                    {(run) => (
                        <FinderList
                            label="Programs"
                            hint="Find a package, a procedure or a function"
                            choose={run}
                            entries={() =>
                                units.map((one) => ({ id: one.name, label: one.name, icon: "package" as const, run: () => choose(one) }))
                            }
                        />
                    )}
                </FinderDialog>
            )}
        </>
    );
}
