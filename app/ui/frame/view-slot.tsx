import { Fragment } from 'preact';
import { FrameHeader, type HeaderProps } from './frame-header.tsx';
import type { View } from './views.tsx';

export function ViewSlot({ view, zone }: { view: View; zone: HeaderProps['zone'] }) {
  return (
    <Fragment key={view.key}>
      {view.header && <FrameHeader zone={zone} {...view.header} />}
      {view.body}
    </Fragment>
  );
}
