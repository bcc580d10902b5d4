import { use, useLayoutEffect, useRef, type ReactNode } from "react";
import { showScript } from "../../editor/scriptEditor.ts";
import { scriptModel, type Model } from "../../editor/scriptModels.ts";
import type { TabProps } from "../tabKind.ts";
import { ScriptStatus } from "./ScriptStatus.tsx";
import type { ScriptState } from "./scriptTab.tsx";

type Props = TabProps<ScriptState>;

function LoadedScript({ id, model, state, setState }: Props & { model: Model }): ReactNode {
    const host = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => showScript(host.current!, id, model), [id, model]);
    return (
        <div className="script">
            <div className="script-host" ref={host} />
            <ScriptStatus model={model} language={state.language} setLanguage={(language) => setState({ language })} />
        </div>
    );
}

/** Has no other hook than `use`: React renders it again as soon as the model is there, and then this calls none. */
export default function Script(props: Props): ReactNode {
    const model = scriptModel(props.id, props.state.language);
    return <LoadedScript {...props} model={model instanceof Promise ? use(model) : model} />;
}
