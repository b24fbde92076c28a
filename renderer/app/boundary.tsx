import { Component, type ReactNode } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { ViewFrame } from '../parts/frame.tsx';
import { Failure } from '../parts/states.tsx';

interface BoundaryProps {
  /** Of the view inside. Its frame stays, and with it the way to the navigation of a narrow window. */
  readonly title?: string;
  readonly children: ReactNode;
  readonly onError?: (error: unknown) => void;
}

/** Keeps a broken view from taking the rest of the window with it. */
export class Boundary extends Component<BoundaryProps, { readonly broken: boolean }> {
  override state = { broken: false };

  static getDerivedStateFromError() {
    return { broken: true };
  }

  override componentDidCatch(error: unknown) {
    this.props.onError?.(error);
  }

  override render() {
    if (!this.state.broken) return this.props.children;
    const { title } = this.props;
    const failure = <BrokenView onReload={() => this.setState({ broken: false })} />;
    return title === undefined ? failure : <ViewFrame title={title}>{failure}</ViewFrame>;
  }
}

function BrokenView({ onReload }: { readonly onReload: () => void }) {
  const { t } = useTexts();
  return <Failure title={t('shell.brokenView')} text={t('shell.brokenViewText')} onRetry={onReload} />;
}
