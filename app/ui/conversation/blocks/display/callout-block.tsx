import type { BlockOf } from '../../../../../common/blocks/block.ts';
import { Callout } from '../../../controls/callout.tsx';
import { MarkdownView } from '../../../controls/markdown/markdown-view.tsx';

const calloutTones = { info: 'info', success: 'ok', warning: 'warn', danger: 'error' } as const;

export function CalloutBlock({ tone, title, text }: BlockOf<'callout'>) {
  return (
    <div role={tone === 'warning' || tone === 'danger' ? 'note' : undefined}>
      <Callout tone={calloutTones[tone]}>
        {title && <b>{title}</b>}
        <MarkdownView text={text} />
      </Callout>
    </div>
  );
}
