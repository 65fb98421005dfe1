import { Component, type ReactNode } from 'react';
import { ipcMessage, LoadFailure } from './kit/index.ts';
import { useText } from './texts.ts';

interface ScreenGuardProps {
  children: ReactNode;
}

/** A screen that fails while it is drawn leaves the rest of the window, and can be tried again. */
export class ScreenGuard extends Component<ScreenGuardProps, { failure: unknown }> {
  override state = { failure: null };
  static getDerivedStateFromError = (failure: unknown) => ({ failure });

  override render() {
    const { failure } = this.state;
    if (failure === null) return this.props.children;
    return <Failed hint={ipcMessage(failure)} onRetry={() => this.setState({ failure: null })} />;
  }
}

function Failed(props: { hint: string; onRetry: () => void }) {
  const t = useText();
  return <LoadFailure title={t('common.error')} {...props} />;
}
