import { Component, type ReactNode } from 'react';

interface NetProps {
  /** What is being drawn. When it is something else, that is tried anew. */
  readonly subject: unknown;
  /** Stands in the place of what could not be drawn. */
  readonly instead?: ReactNode;
  readonly children: ReactNode;
}

interface NetState {
  readonly subject: unknown;
  readonly hasFailed: boolean;
}

const NOT_DRAWN = (
  <p className="empty" role="alert">
    这里的内容暂时显示不出来，重新打开会再试一次。
  </p>
);

/** Whatever in it cannot be drawn takes nothing else of the window along. */
export class Net extends Component<NetProps, NetState> {
  override state: NetState = { subject: this.props.subject, hasFailed: false };

  static getDerivedStateFromError = () => ({ hasFailed: true });

  static getDerivedStateFromProps = ({ subject }: NetProps, state: NetState) =>
    subject === state.subject ? null : { subject, hasFailed: false };

  override render() {
    const { instead = NOT_DRAWN, children } = this.props;
    return this.state.hasFailed ? instead : children;
  }
}
