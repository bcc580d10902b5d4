/*
 * Loads and shows both texts of the selected object. The comparison supplies the selected key and
 * the time at which it began; when either changes, an effect requests the texts again and keeps
 * the answer together with the key and time it belongs to. That way an answer can be recognised as
 * belonging to an earlier selection or comparison.
 */
import { Suspense, useEffect, useState, type ReactNode } from "react";
import type { EngineId } from "../../language/engines.ts";
import { engines } from "../../language/engines.ts";
import { TextComparison } from "../editor/texts.ts";
import { structureRequests, type StructureComparison } from "./structureStore.ts";

/** In pixels. The headings use it, too. */
const wideFrom = 640;

interface Props {
    tab: string;
    engine: EngineId;
    comparison: StructureComparison;
    name: string;
}

/**
 * The outcome of one request, with either texts or a failure. The key alone wouldn't do, since
 * comparing again can change the texts of the same object.
 */
interface Read {
    key: string;
    began: number;
    texts?: [now: string, afterwards: string];
    failure?: string;
}

/** The selected object's text as it is now, and as it would be. */
export function ObjectTexts({ tab, engine, comparison, name }: Props): ReactNode {
    const { shown, began, found } = comparison;
    const [read, setRead] = useState<Read>();
    const object = found?.objects.find(({ key }) => key === shown);
    const key = object?.key;
    useEffect(() => {
        if (key === undefined) {
            return undefined;
        }
        // The cleanup sets this to false when another object is selected, so a slow answer to an
        // earlier request can't replace a later one.
        let isWanted = true;
        structureRequests.texts(tab, key).then(
            (texts) => isWanted && setRead({ key, began, texts }),
            (error: Error) => isWanted && setRead({ key, began, failure: error.message }),
        );
        return () => {
            isWanted = false;
        };
    }, [tab, key, began]);
    if (!object) {
        return <p className="notice">Choose an object to see its text.</p>;
    }
    // Only the failure depends on this: a message about another object would mislead, whereas
    // older texts may remain.
    const isRead = read?.key === key && read?.began === began;
    return (
        <div className="structure-texts">
            <div className="structure-heads">
                <h3>{name}, now</h3>
                <h3>{object.state === "equal" ? "is equal" : `${name}, afterwards`}</h3>
            </div>
            {object.state === "unseen" && (
                <p className="warning">One of the logins may not see this object or its text, so it isn't known whether it differs.</p>
            )}
            {isRead && read.failure !== undefined && <p className="warning failed">{read.failure}</p>}
            {/* The previous texts stay visible until the new ones have loaded. */}
            {read?.texts && (
                <Suspense>
                    <TextComparison
                        before={read.texts[0]}
                        after={read.texts[1]}
                        language={engines[engine].language}
                        label={object.name}
                        wideFrom={wideFrom}
                    />
                </Suspense>
            )}
        </div>
    );
}
