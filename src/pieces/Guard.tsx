import { Component, type ReactNode } from "react";

interface Props {
    /** Stands in the place of what failed. */
    instead: (error: Error) => ReactNode;
    onFailure?: () => void;
    children: ReactNode;
}

/** Keeps the failure of one part of the window from taking the rest with it. */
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
