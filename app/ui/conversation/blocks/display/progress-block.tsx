import type { BlockOf } from '../../../../../common/blocks/block.ts';
import { InlineMarkdown } from '../../../controls/markdown/markdown-view.tsx';
import { ProgressBar } from '../progress-bar.tsx';

const progressTones = { running: 'default', blocked: 'warn', done: 'ok', failed: 'error' };

export function ProgressBlock({ label, value, status = 'running', detail }: BlockOf<'progress'>) {
  const running = status === 'running';
  const reading = value === undefined ? !running && status : `${Math.round(value * 100)} %`;
  return (
    <div class={`display-block tone-${progressTones[status]}`}>
      <div class="spread">
        <InlineMarkdown text={label} class="grow" />
        <span class={running ? 'muted' : 'toned'}>{reading}</span>
      </div>
      <ProgressBar label={label} share={value ?? (running ? undefined : Number(status === 'done'))} />
      {detail && (
        <small>
          <InlineMarkdown text={detail} />
        </small>
      )}
    </div>
  );
}
