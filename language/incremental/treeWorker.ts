import { Language, Parser } from "web-tree-sitter";
import type { CloseRequest } from "../workerClient.ts";
import { foldsOf } from "./folds.ts";
import { grammarLocators, type Dialect } from "./grammars/index.ts";
import type { TreeReply, TreeRequest } from "./messages.ts";
import { ScriptTree } from "./scriptTree.ts";
import { tokensOf } from "./tokensOf.ts";

const library = Parser.init();
const parsers = new Map<Dialect, Parser>();
const trees = new Map<string, { tree: ScriptTree; dialect: Dialect }>();

async function parserOf(dialect: Dialect): Promise<Parser> {
    let parser = parsers.get(dialect);
    if (!parser) {
        const [{ default: grammar }] = await Promise.all([grammarLocators[dialect](), library]);
        parser = new Parser().setLanguage(await Language.load(new URL(grammar)));
        parsers.set(dialect, parser);
    }
    return parser;
}

async function treeOf({ document, text, question: { dialect } }: TreeRequest): Promise<ScriptTree> {
    const known = trees.get(document);
    if (known?.dialect === dialect) {
        if (text !== undefined) {
            known.tree.update(text);
        }
        return known.tree;
    }
    const tree = new ScriptTree(await parserOf(dialect));
    tree.update(text ?? known?.tree.text ?? "");
    known?.tree.delete();
    trees.set(document, { tree, dialect });
    return tree;
}

async function take(request: TreeRequest | CloseRequest): Promise<void> {
    if ("close" in request) {
        trees.get(request.document)?.tree.delete();
        trees.delete(request.document);
        return;
    }
    const { id, question } = request;
    const tree = await treeOf(request);
    const reply: TreeReply = { id, answer: question.ask === "folds" ? foldsOf(tree) : tokensOf(tree, question.firstRow, question.lastRow) };
    self.postMessage(reply);
}

/** Requests wait their turn while a grammar loads. */
let turn = Promise.resolve();

self.addEventListener("message", ({ data }: MessageEvent<TreeRequest | CloseRequest>) => {
    turn = turn
        .then(() => take(data))
        .catch((error: unknown) => {
            // Thrown outside the promise, the error crashes the worker. The window notices and starts another one.
            setTimeout(() => {
                throw error;
            });
        });
});
