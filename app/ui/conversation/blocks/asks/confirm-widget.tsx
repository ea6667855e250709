import { Button } from '../../../controls/button.tsx';
import { MarkdownView } from '../../../controls/markdown/markdown-view.tsx';
import { openLink } from '../../../foundation/addresses.ts';
import { linkPlace } from '../link-place.ts';
import type { WidgetProps } from './widget.ts';

export function ConfirmWidget({
  block: { instructions, url = '', confirmLabel = 'Done' },
  submit,
  busy,
}: WidgetProps<'confirm'>) {
  const place = linkPlace(url);
  return (
    <>
      <MarkdownView text={instructions} />
      <div class="line wrap">
        <Button large variant="primary" busy={busy} onClick={() => submit({ done: true })}>
          {confirmLabel}
        </Button>
        {place && (
          <Button large title={url} onClick={() => openLink(url)}>
            Open
          </Button>
        )}
        {place && <small>{place}</small>}
      </div>
    </>
  );
}
