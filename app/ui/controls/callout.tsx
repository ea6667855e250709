import './callout.css';
import type { ComponentChildren } from 'preact';
import { Icon } from './icon.tsx';

const icons = { info: 'info', ok: 'check-circle', warn: 'warning-circle', error: 'warning-circle' } as const;

/** A remark that stays with what it is about; a notice floats under the header. */
export function Callout({ tone = 'info', children }: { tone?: keyof typeof icons; children: ComponentChildren }) {
  return (
    <div class={`callout tone-${tone}`}>
      <Icon name={icons[tone]} />
      <div class="grow">{children}</div>
    </div>
  );
}
