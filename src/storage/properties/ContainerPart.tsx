/*
 * Fetches the facts about one container, turns them into words and lists them, and offers buttons
 * for the two dialogs that concern the container as a whole. The list keeps its last answer in
 * component state, together with the key of the container it belongs to, and ignores answers for
 * another one. The buttons don't depend on that request and work before it has finished.
 */
import { useEffect, useState, type ReactNode } from "react";
import type { AccountFacts, ContainerFacts } from "../../../backend/azure-storage/properties/containerFacts.ts";
import type { PublicAccess } from "../../../backend/azure-storage/properties/resourceAclPort.ts";
import { FactList } from "../../pieces/FactList.tsx";
import { shownMoment } from "../moments.ts";
import type { PanelPartProps } from "../folder/panelParts.tsx";
import { propertyRequests } from "./propertyRequests.ts";
import { openAccess, openSignedAddress } from "./storageDialogs.ts";

const publicWords: Record<PublicAccess, string | undefined> = {
    none: undefined,
    blob: "Anyone who knows a file's address can read it without signing in",
    container: "Everybody can list and read all files without signing in",
};

/** By the part of the service's name after the underscore. */
const copies: Record<string, string> = {
    LRS: "in one data centre",
    ZRS: "in three zones of one region",
    GRS: "in two regions",
    RAGRS: "in two regions, and the second can be read",
    GZRS: "in three zones, and in a second region",
    RAGZRS: "in three zones, and in a second region that can be read",
};

const accountWords = ({ kind, isDataLake }: AccountFacts): string | undefined => (isDataLake ? "Data Lake" : kind);

/**
 * Looks up the part after the underscore and keeps the full name in brackets: `Standard_ZRS`
 * becomes "Kept in three zones of one region (Standard_ZRS)". A missing or unknown part gives
 * undefined instead of a half-finished sentence.
 */
function copiesOf({ replication = "" }: AccountFacts): string | undefined {
    const words = copies[replication.split("_")[1] ?? ""];
    return words && `Kept ${words} (${replication})`;
}

/** Shows facts about the container while nothing in it is selected. */
export function ContainerPart({ holder: { account, name } }: PanelPartProps): ReactNode {
    // `of` holds the key of the container that was asked about, so that an answer can be matched
    // with the container shown now.
    const [read, setRead] = useState<{ of: string; facts?: ContainerFacts; failure?: string }>();
    const key = `${account} ${name}`;
    useEffect(() => {
        let isGone = false;
        const show = (found: { facts?: ContainerFacts; failure?: string }): void => {
            if (!isGone) {
                setRead({ of: key, ...found });
            }
        };
        propertyRequests.container(account, name).then(
            (facts) => show({ facts }),
            (error: Error) => show({ failure: error.message }),
        );
        // Runs when another container is chosen or the panel goes away. A slow answer for the
        // previous container would otherwise replace a newer one.
        return () => {
            isGone = true;
        };
    }, [account, name, key]);
    // After a switch, the state still holds the previous container's facts until the new answer
    // arrives. Comparing the keys hides them from the first render on.
    if (read?.of !== key) {
        return null;
    }
    if (!read.facts) {
        return <p className="muted">{read.failure}</p>;
    }
    const { facts } = read;
    const shown: [string, string | undefined][] = [
        ["Public", publicWords[facts.publicAccess]],
        ["Account", facts.account && accountWords(facts.account)],
        ["Copies", facts.account && copiesOf(facts.account)],
        ["Kept", facts.isKept ? "Its contents can't be deleted before their retention period ends" : undefined],
        ["Changed", shownMoment(facts.changed)],
        ...Object.entries(facts.metadata),
    ];
    return <FactList facts={shown} />;
}

export function ContainerHead({ holder }: PanelPartProps): ReactNode {
    const { account, name: container } = holder;
    return (
        <>
            <button type="button" className="plain-button" onClick={() => openAccess({ account, container })}>
                Who can access it…
            </button>
            <button type="button" className="plain-button" onClick={() => openSignedAddress({ account, holder })}>
                Signed address…
            </button>
        </>
    );
}
