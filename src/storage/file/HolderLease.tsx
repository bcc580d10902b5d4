import { useCallback, useEffect, useState, type ReactNode } from "react";
import type { LeaseState } from "../../../backend/azure-storage/leases/leasePort.ts";
import type { PanelPartProps } from "../folder/panelParts.tsx";
import { leaseRequests } from "./heldLeases.ts";
import { LeaseSentence } from "./LeaseSentence.tsx";
import "./file.css";

/** The lease of a container or share, which prevents others from deleting it. */
export function HolderLease({ holder: { account, kind, name } }: PanelPartProps): ReactNode {
    const [read, setRead] = useState<{ state?: LeaseState; failure?: string }>();
    const item = { holder: { account, kind, name }, path: "" };
    const look = useCallback(() => {
        leaseRequests.look({ holder: { account, kind, name }, path: "" }).then(
            (state) => setRead({ state }),
            (error: Error) => setRead({ failure: error.message }),
        );
    }, [account, kind, name]);
    useEffect(look, [look]);
    // If the container can't be read, the reason is shown next to it.
    return read && read.failure === undefined ? (
        <p className="holder-lease asks">
            <LeaseSentence item={item} state={read.state} read={look} />
        </p>
    ) : null;
}
