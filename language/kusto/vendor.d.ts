interface WorkerGlobalScope {
    MonacoEnvironment: { baseUrl: string };
}

declare module "monaco-editor/editor/editor.worker" {
    export interface MirrorModel {
        uri: { toString(): string };
        version: number;
        getValue(): string;
    }

    /** Answers the window's calls with the methods of the object that `create` returns. */
    export function initialize(create: (context: { getMirrorModels(): MirrorModel[] }) => object): void;
}

/** The part of `@kusto/language-service-next` that is used here. The package defines one global, and its own types are two megabytes. */
declare namespace Kusto.Language.Editor {
    interface List<Item> {
        Count: number;
        getItem(index: number): Item;
    }

    interface CodeScript {
        WithText(text: string): CodeScript;
        /** The queries and commands of the script, separated by blank lines. */
        Blocks: List<CodeBlock>;
        GetBlockAtPosition(offset: number): CodeBlock;
    }

    /** All offsets count from the beginning of the script. */
    interface CodeBlock {
        Start: number;
        Text: string;
        Service: {
            GetDiagnostics(): List<{ Code: string; Severity: string; Message: string; Start: number; Length: number }>;
            ShouldAutoComplete(offset: number, key: number): boolean;
            GetCompletionItems(
                offset: number,
                options: CompletionOptions,
            ): { EditStart: number; EditLength: number; Items: List<CompletionItem> };
            GetQuickInfo(offset: number): { Items: List<{ Kind: number; Text: string }> };
            GetClassifications(start: number, length: number): { Classifications: List<{ Kind: number; Start: number; Length: number }> };
        };
    }

    interface CompletionItem {
        Kind: number;
        DisplayText: string;
        MatchText: string;
        OrderText: string;
        /** The text to insert, before and after the cursor. */
        BeforeText: string;
        AfterText: string;
    }

    interface CompletionOptions {
        WithAutoAppendWhitespace(enable: boolean): CompletionOptions;
    }

    const CodeScript: { From$1(text: string): CodeScript };
    const CompletionOptions: { Default: CompletionOptions };
}
