/*
 * Shows one session of a deadlock as a box, either open from the start or folded behind a summary.
 * Both forms share the same title and the same body, which lists the locks, the statement and the
 * details. Each box carries the session's key in data-box, and arrowsIn looks up the ends of its
 * arrows by that key. Long texts are cut for display only, while the copy buttons get the full
 * text.
 */
import { ChevronDown } from "lucide-react";
import { Fragment, type ReactNode } from "react";
import type { PictureLock } from "../../deadlock/picture.ts";
import type { PictureSession } from "../../deadlock/pictureSession.ts";
import { CopyButton } from "./CopyButton.tsx";
import { Name } from "./Name.tsx";

/** In characters. A text of millions of characters would take long to lay out. Copying always copies all of it. */
const longestText = 20_000;
/**
 * In characters. The summary is cut here without a note, since the opened body shows the statement
 * again with its copy button.
 */
const foldedText = 500;
/**
 * A text of 20,500 characters is cut after 20,000 and ends with "… 500 more characters"; one of
 * exactly 20,000 stays whole.
 */
const shownText = (text: string): string =>
    text.length > longestText
        ? `${text.slice(0, longestText)}\n… ${(text.length - longestText).toLocaleString("en")} more characters`
        : text;

/**
 * The label completes the button's name: "the statement" gives "Copy the statement", which is also
 * how the tests find the button.
 */
function Sql({ label, text }: { label: string; text: string }): ReactNode {
    return (
        <div className="sql">
            <pre>{shownText(text)}</pre>
            <CopyButton label={`Copy ${label}`} text={text} />
        </div>
    );
}

interface Props {
    session: PictureSession;
    locks: PictureLock[];
}

/** Locks that the session holds come first, since it had them before it waited. */
const byRole = (one: PictureLock, other: PictureLock): number => one.role.localeCompare(other.role);

/**
 * The keys are the roles of a lock. Sorting by role puts holds first only because "owner" comes
 * before "waiter" in the alphabet.
 */
const verbs = { owner: "Holds", waiter: "Wants" } as const;

/**
 * A session can hold and want the same resource, so the React key combines role, mode and
 * resource. Sorting makes a copy and leaves the array in the props as it was.
 */
function Locks({ locks }: Pick<Props, "locks">): ReactNode {
    return (
        <ul className="session-locks">
            {locks.toSorted(byRole).map(({ role, mode, resource }) => (
                <li key={`${role} ${mode} ${resource.key}`}>
                    <span>{verbs[role]}</span> <b>{mode}</b>{" "}
                    <span>
                        <Name>{resource.name}</Name>
                    </span>
                </li>
            ))}
        </ul>
    );
}

/**
 * The names of the facts serve as React keys, so they have to differ within a session. Callers are
 * keyed by position, because the same place and text can occur more than once.
 */
function Details({ facts, callers, batch }: PictureSession): ReactNode {
    return (
        <details>
            <summary>Details</summary>
            <dl>
                {facts.map(([name, value]) => (
                    <Fragment key={name}>
                        <dt>{name}</dt>
                        <dd>
                            <Name>{value}</Name>
                        </dd>
                    </Fragment>
                ))}
            </dl>
            {callers.map(({ place, text }, index) => (
                <div key={index}>
                    <h4>In {place}</h4>
                    {text && <Sql label="the text" text={text} />}
                </div>
            ))}
            {batch && (
                <>
                    <h4>Batch</h4>
                    <Sql label="the batch" text={batch} />
                </>
            )}
        </details>
    );
}

/**
 * Parts without a value leave no empty element behind. The callers and the batch are inside the
 * details, so they appear only if the session has at least one fact.
 */
function Body({ session, locks }: Props): ReactNode {
    const { origin, statement, facts, place, isolation } = session;
    return (
        <>
            {origin && <p className="session-origin">{origin}</p>}
            {(place || isolation) && (
                <p className="session-place">
                    {place && (
                        <b>
                            <Name>{place}</Name>
                        </b>
                    )}{" "}
                    {isolation && <span>{isolation}</span>}
                </p>
            )}
            <Locks locks={locks} />
            {statement && <Sql label="the statement" text={statement} />}
            {facts.length > 0 && <Details {...session} />}
        </>
    );
}

const Title = ({ label, isVictim }: PictureSession): ReactNode => (
    <h3>
        {label}
        {isVictim && <strong>Victim</strong>}
    </h3>
);

/**
 * The locks have to be those of this session alone, since nothing here filters them by session.
 */
export function Session({ session, locks }: Props): ReactNode {
    return (
        <article className="session" data-box={session.key} data-victim={session.isVictim}>
            <Title {...session} />
            <Body session={session} locks={locks} />
        </article>
    );
}

/**
 * Lists each mode once, in the order of its first lock: owners with S, X and S give "holds S, X".
 * Without a mode for the role the result is empty, and the caller drops it before joining, so no
 * stray comma appears.
 */
function modesOf(locks: PictureLock[], role: PictureLock["role"]): string {
    const modes = new Set(locks.filter((lock) => lock.role === role && lock.mode).map(({ mode }) => mode));
    return modes.size > 0 ? `${verbs[role].toLowerCase()} ${[...modes].join(", ")}` : "";
}

/** Two lines until it is opened, so that a picture of many sessions fits the window. */
export function FoldedSession({ session, locks }: Props): ReactNode {
    // The key is on the article and not on the details inside it, so arrows meet the edge of the
    // whole box, folded or opened. Opening it changes the height, after which the arrows have to
    // be measured again.
    return (
        <article className="session" data-box={session.key} data-victim={session.isVictim}>
            <details className="folded-session">
                <summary>
                    <Title {...session} />
                    <span className="folded-modes">
                        {/* The names of the resources are at the ends of the arrows, so only screen readers get them here. */}
                        <span aria-hidden="true">{[modesOf(locks, "owner"), modesOf(locks, "waiter")].filter(Boolean).join(", ")}</span>
                        <span className="only-spoken">
                            {locks
                                .toSorted(byRole)
                                .map(({ role, mode, resource }) => `${verbs[role]} ${mode} ${resource.name}`)
                                .join(", ")}
                        </span>
                    </span>
                    <ChevronDown />
                    {session.statement && <code>{session.statement.slice(0, foldedText)}</code>}
                </summary>
                <Body session={session} locks={locks} />
            </details>
        </article>
    );
}
