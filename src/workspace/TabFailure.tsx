import { Component, type ReactNode } from "react";
import { hideSplash } from "./splash.ts";

interface Props {
    children: ReactNode;
}

interface State {
    error?: Error;
}

/** Keeps the failure of one tab from taking the others with it. */
export class TabFailure extends Component<Props, State> {
    public override state: State = {};

    public static getDerivedStateFromError(error: Error): State {
        return { error };
    }

    public override componentDidCatch(): void {
        hideSplash();
    }

    public override render(): ReactNode {
        const { error } = this.state;
        return error ? (
            <div className="notice">
                <p>This tab could not be shown: {error.message}</p>
                {/* Code that could not be loaded stays so until the window loads anew. */}
                <button type="button" className="push-button" onClick={() => location.reload()}>
                    Try again
                </button>
            </div>
        ) : (
            this.props.children
        );
    }
}
