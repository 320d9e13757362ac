import { Component, type ErrorInfo, type ReactNode } from "react";

interface Props {
  /** What it guards, for the log: "What's New". */
  context: string;
  children: ReactNode;
}

/** Keeps an exception in its children to itself. Without it, React would empty the whole window. */
export class RenderErrorBoundary extends Component<Props, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    console.error(`Error rendering ${this.props.context}:`, error, componentStack);
  }

  override render() {
    return !this.state.hasFailed && this.props.children;
  }
}
