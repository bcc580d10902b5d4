/*
 * Turns an approval into the parts of the question that the user answers: a title, a text and a
 * box for each statement. The title, names, facts and notes pass through withHidden and the
 * statements through withLookalikes before they are drawn, so none of these strings reaches the
 * user directly.
 */
import type { ReactNode } from "react";
import type { Approval, ShownPlace } from "../../backend/mcp-server/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import { tokensOf } from "../../language/plainCode.ts";
import { Badge } from "../pieces/Signs.tsx";
import { withHidden, withLookalikes } from "./seenText.ts";

/** Comments are dimmed only if every server would read them as comments. */
function Statement({ text, engine }: { text: string; engine: EngineId | undefined }): ReactNode {
    // Without an engine there are no tokens, and the whole text is drawn undimmed. It is drawn in
    // one piece as well if no token is a comment, so the text is split just where dimming needs
    // it.
    const tokens = engine && tokensOf(text, engine);
    return (
        <pre className="sql-box">
            {tokens?.some(({ kind }) => kind === "comment")
                ? tokens.map(({ kind, text: own }, at) =>
                      kind === "comment" ? (
                          <span key={at} className="muted">
                              {withLookalikes(own)}
                          </span>
                      ) : (
                          withLookalikes(own)
                      ),
                  )
                : withLookalikes(text)}
        </pre>
    );
}

function Place({ name, isProduction, facts }: ShownPlace): ReactNode {
    return (
        <p className="approval-place">
            {isProduction && <Badge kind="error">Production</Badge>}
            <b>{withHidden(name)}</b>
            <span>{withHidden(facts.join(", "))}</span>
        </p>
    );
}

/** The content of the question: where it happens, who is asking and why, and everything that will run, with a box for each statement. */
export function questionOf({ client, isOutside, title, place, notes, statements, engine }: Approval) {
    // With isOutside, the client's name is quoted and introduced as what the program calls itself,
    // so the user doesn't take it for a fact. Otherwise the name stands bare.
    return {
        title: withHidden(title),
        text: (
            <>
                <Place {...place} />
                <p>{withHidden(`${isOutside ? `A program that calls itself "${client}"` : client} asks. ${notes}`)}</p>
            </>
        ),
        shown: statements.map((text, at) => <Statement key={at} text={text} engine={engine} />),
    };
}
