/*
 * Renders an answer written in Markdown as React elements. The text is cut into blocks, each block
 * gets the element for its kind, and the text inside it is cut again into plain and emphasized
 * pieces. Code blocks go to SqlBox instead. Outside of those, the model's text only ever becomes
 * React children, so HTML tags in it appear as characters and have no effect.
 */
import { memo, useMemo, type ReactNode } from "react";
import { blocksOf, piecesOf, type Block } from "./markdown.ts";
import { SqlBox } from "./SqlBox.tsx";

/**
 * The values are the names of HTML elements.
 */
const looks = { code: "code", strong: "strong", emphasis: "em" } as const;

const Words = ({ text }: { text: string }): ReactNode =>
    piecesOf(text).map(({ text: piece, look }, at) => {
        // JSX takes a lowercase tag literally, so a variable that holds an element's name must
        // start with a capital. A piece without a look is returned as a bare string, which needs
        // no key.
        const Look = look && looks[look];
        return Look ? <Look key={at}>{piece}</Look> : piece;
    });

function ShownBlock({ block, chat }: { block: Block; chat: string }): ReactNode {
    switch (block.kind) {
        case "paragraph":
            return (
                <p>
                    <Words text={block.text} />
                </p>
            );
        case "heading":
            return (
                <h3>
                    <Words text={block.text} />
                </h3>
            );
        case "quote":
            return (
                <blockquote>
                    <Words text={block.text} />
                </blockquote>
            );
        case "list": {
            // A numbered list starts at its own first number: one that begins with "3." is shown
            // from 3, even if other text separates it from items 1 and 2.
            const List = block.isNumbered ? "ol" : "ul";
            // The items form one flat list, and nesting is only shown by the margin: depth 2 is
            // indented by 32 pixels. In a numbered list, indented items therefore count on with
            // the others.
            return (
                <List start={block.isNumbered ? block.first : undefined}>
                    {block.items.map(({ text, depth }, at) => (
                        <li key={at} style={{ marginLeft: depth * 16 }}>
                            <Words text={text} />
                        </li>
                    ))}
                </List>
            );
        }
        case "code":
            // The chat is only passed on if the block is labelled as some kind of SQL, such as
            // "sql" or "plsql".
            return <SqlBox text={block.text} chat={block.language.includes("sql") ? chat : undefined} />;
        case "table":
            // The focusable box lets keyboard users scroll a table that is wider than the page.
            return (
                <div className="answer-table" tabIndex={0}>
                    <table>
                        <thead>
                            <tr>
                                {block.head.map((cell, at) => (
                                    <th key={at}>
                                        <Words text={cell} />
                                    </th>
                                ))}
                            </tr>
                        </thead>
                        <tbody>
                            {block.rows.map((row, at) => (
                                <tr key={at}>
                                    {row.map((cell, column) => (
                                        <td key={column}>
                                            <Words text={cell} />
                                        </td>
                                    ))}
                                </tr>
                            ))}
                        </tbody>
                    </table>
                </div>
            );
        case "line":
            return <hr />;
    }
}

/** An answer from the model. A complete answer isn't rendered again while the next one arrives. */
export const Answer = memo(function Answer({ text, chat }: { text: string; chat: string }): ReactNode {
    // While an answer arrives, its whole text is cut again after each change, since new characters
    // can change the last block's kind.
    const blocks = useMemo(() => blocksOf(text), [text]);
    return (
        <div className="answer selectable">
            {blocks.map((block, at) => (
                <ShownBlock key={at} block={block} chat={chat} />
            ))}
        </div>
    );
});
