import './share-strip.css';
import { Button } from '../../controls/button.tsx';
import { Icon } from '../../controls/icon.tsx';
import { sharedView, stopShare } from '../../voice/snapshots/shared-view.ts';
import { shareLabel } from '../labels/call-phase.ts';
import { SharePreview } from './share-preview.tsx';
import { lastLook } from './watch-call-shares.ts';

/** What this window shows in the chat's call. */
export function ShareStrip({ chatId }: { chatId: string }) {
  const view = sharedView.value;
  if (view?.conversationId !== chatId) return null;
  const { what, looked } = shareLabel(view.kind, lastLook.value);
  return (
    <section class="share-strip">
      <div role="status">
        <b>
          <Icon name={view.kind === 'screen' ? 'monitor' : 'camera'} size={16} />
          {what}
        </b>
        {looked && <small>{looked}</small>}
        <Button onClick={() => stopShare(chatId)}>Stop</Button>
      </div>
      <SharePreview view={view} />
    </section>
  );
}
