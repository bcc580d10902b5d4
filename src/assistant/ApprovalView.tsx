import type { ReactNode } from "react";
import type { Approval, ShownPlace } from "../../backend/mcp-server/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import { tokensOf } from "../../language/plainCode.ts";
import { Badge } from "../pieces/Signs.tsx";

/** Characters that nobody sees can part words, move them out of sight or turn their order round, so that a text reads as another one. */
const hidden = /(?![\t\n ])[\p{Cc}\p{Cf}\p{Zs}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}\u2800]/gu;

const withHidden = (text: string): string =>
    text
        .replaceAll(/\r\n?/g, "\n")
        .replaceAll(hidden, (character) => `⟨U+${character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0")}⟩`);

/** Comments step back only where every server takes them for comments. */
function Statement({ text, engine }: { text: string; engine: EngineId | undefined }): ReactNode {
    const tokens = engine && tokensOf(text, engine);
    return (
        <pre className="sql-box">
            {tokens?.some(({ kind }) => kind === "comment")
                ? tokens.map(({ kind, text: own }, at) =>
                      kind === "comment" ? (
                          <span key={at} className="muted">
                              {withHidden(own)}
                          </span>
                      ) : (
                          withHidden(own)
                      ),
                  )
                : withHidden(text)}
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

/** What the user reads: where it happens, who asks and why, and all that will run, each statement in a box of its own. */
export function questionOf({ client, isOutside, title, place, notes, statements, engine }: Approval) {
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
