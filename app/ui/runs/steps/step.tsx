import type { ComponentChildren, VNode } from 'preact';
import { useState } from 'preact/hooks';
import { classes } from '../../controls/classes.ts';
import { Icon } from '../../controls/icon.tsx';
import type { IconName } from '../../controls/icon-names.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { Tag } from '../../controls/tag.tsx';

interface StepProps {
  icon: IconName | VNode;
  verb?: string;
  target: string;
  mono?: boolean;
  mark?: string | false;
  /** Stands at the line's end. */
  end?: string;
  title?: string;
  look?: 'failed' | 'system' | false;
  running?: boolean;
  startsOpen?: boolean;
  /** Asked only while the step is open. */
  children(): ComponentChildren;
}

/** One line that opens to what lies behind it. */
export function Step({
  icon,
  verb,
  target,
  mono,
  mark,
  end,
  title,
  look,
  running,
  startsOpen = false,
  children,
}: StepProps) {
  const [open, setOpen] = useState(startsOpen);
  return (
    <div class={classes('run-step', look)}>
      <button type="button" title={title} aria-expanded={open} onClick={() => setOpen(!open)}>
        {running ? (
          <Spinner size={14} label="Running" />
        ) : typeof icon === 'string' ? (
          <Icon name={icon} size={16} title={look === 'failed' ? 'Failed' : undefined} />
        ) : (
          icon
        )}
        {verb && <span class="verb">{verb}</span>}{' '}
        <span class={classes('target ellipsis', mono && 'mono')}>{target}</span>
        {mark && <Tag tone="warn">{mark}</Tag>}
        {end && <small class="end">{end}</small>}
      </button>
      {open && <div class="opened">{children()}</div>}
    </div>
  );
}
