import { useLayoutEffect, useRef, type ReactNode } from "react";
import { useAppStore } from "../stores/appStore.ts";
import { codeLook, editorOptions } from "./editorOptions.ts";
import { followTheme } from "./editorTheme.ts";
import { monaco } from "./monaco.ts";
import { makeShownText, type TextLanguage } from "./shownText.ts";

interface Props {
    before: string;
    after: string;
    language: TextLanguage;
    /** For screen readers: what the two texts are. */
    label: string;
    /** In pixels. From this width on, the texts are side by side. */
    wideFrom?: number;
}

/** In milliseconds. Everything not compared by then counts as one difference. */
const longestComparison = 10_000;

followTheme();

export default function TextComparison({ before, after, language, label, wideFrom = 840 }: Props): ReactNode {
    const host = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => {
        const comparison = monaco.editor.createDiffEditor(host.current!, {
            ...editorOptions,
            ...codeLook(useAppStore.getState()),
            readOnly: true,
            domReadOnly: true,
            renderSideBySideInlineBreakpoint: wideFrom,
            hideUnchangedRegions: { enabled: true, contextLineCount: 3 },
            // Unchanged parts are folded, so the differences need no overview.
            renderOverviewRuler: false,
            lineDecorationsWidth: 12,
            renderMarginRevertIcon: false,
            renderGutterMenu: false,
            maxComputationTime: longestComparison,
        });
        // The newest editor provides the tooltips and suggestion lists for all editors. An editor in a comparison can't do that after the
        // comparison is closed, so a plain one is created last.
        monaco.editor.create(document.createElement("div"), { model: null }).dispose();
        const original = makeShownText(before, language);
        const modified = makeShownText(after, language);
        // The comparison's own view model would continue to compare texts that have been disposed.
        const view = comparison.createViewModel({ original, modified });
        comparison.setModel(view);
        // Labels passed with the other options are lost when the comparison sets up its two sides.
        comparison.getOriginalEditor().updateOptions({ ariaLabel: `${label}, before` });
        comparison.getModifiedEditor().updateOptions({ ariaLabel: `${label}, after` });
        return () => {
            // Disposed first, since it needs its texts until the end.
            comparison.dispose();
            view.dispose();
            original.dispose();
            modified.dispose();
        };
    }, [before, after, language, label, wideFrom]);
    return <div className="shown-text monaco-component" ref={host} />;
}
