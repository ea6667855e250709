import { ErrorBoundary } from '../../controls/error-boundary.tsx';
import { FrameHeader, type HeaderProps } from '../header/frame-header.tsx';
import type { View } from './view.ts';

export function ViewSlot({ view, zone }: { view: View; zone: HeaderProps['zone'] }) {
  return (
    <ErrorBoundary key={view.key}>
      {view.header && <FrameHeader zone={zone} {...view.header()} />}
      {view.body}
    </ErrorBoundary>
  );
}
