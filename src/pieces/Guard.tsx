import { Component, type ReactNode } from "react";

interface Props {
    /** Returns what is shown instead of the failed part. */
    instead: (error: Error) => ReactNode;
    onFailure?: () => void;
    children: ReactNode;
}

/** Keeps a failure in one part of the window from affecting the rest. */
export class Guard extends Component<Props, { error?: Error }> {
    public override state: { error?: Error } = {};

    public static getDerivedStateFromError(error: Error): { error: Error } {
        return { error };
    }

    public override componentDidCatch(): void {
        this.props.onFailure?.();
    }

    public override render(): ReactNode {
        return this.state.error ? this.props.instead(this.state.error) : this.props.children;
    }
}
