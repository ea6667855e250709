import { useState } from 'preact/hooks';
import {
  isAlways,
  isForGood,
  type RequestChoice,
  type RequestOption,
} from '../../../../common/records/security-request.ts';
import { Button } from '../../controls/button.tsx';
import { Icon } from '../../controls/icon.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { LazyMenu } from '../../controls/menus/lazy-menu.ts';
import { session } from '../../foundation/link/session.ts';
import './request-answers.css';

interface RequestAnswersProps {
  options: readonly RequestOption[];
  busy: boolean;
  send(option: RequestOption): unknown;
}

const variants: Partial<Record<RequestChoice, 'primary'>> = { once: 'primary' };

/**
 * The answers to a step of an agent that waits, wherever it is shown. What opens something for good stands a step apart,
 * and is asked once more when it opens more than a place.
 */
export function RequestAnswers({ options, busy, send }: RequestAnswersProps) {
  const { button, popover } = usePopover();
  const [sure, setSure] = useState<RequestOption>();
  const open = options.filter(({ value }) => isOpenHere(value));
  // The narrowest first.
  const lasting = open.filter(({ value }) => isAlways(value)).toReversed();
  const items = lasting.map((option) => ({
    label: option.label,
    description: option.hint,
    onSelect: () => (option.confirm ? setSure(option) : send(option)),
  }));
  if (sure)
    return (
      <div class="request-answers stack">
        <p role="alert">{sure.confirm}</p>
        <div class="line wrap">
          <Button variant="danger-fill" busy={busy} onClick={() => send(sure)}>
            Yes, always
          </Button>
          <Button variant="ghost" disabled={busy} onClick={() => setSure(undefined)}>
            Back
          </Button>
        </div>
      </div>
    );
  return (
    <div class="request-answers line wrap">
      {open
        .filter(({ value }) => !isAlways(value))
        .map((option) => (
          <Button key={option.value} variant={variants[option.value]} disabled={busy} onClick={() => send(option)}>
            {option.label}
          </Button>
        ))}
      {items.length > 0 && (
        <>
          <Button variant="ghost" disabled={busy} {...button}>
            Always…
            <Icon name="caret-down" size={12} />
          </Button>
          <LazyMenu {...popover} label="Allow always" placement="bottom-start" width={320} sections={[{ items }]} />
        </>
      )}
    </div>
  );
}

/** On a plain line anybody may be speaking: the runtime takes no "Always" from there. */
function isOpenHere(choice: RequestChoice): boolean {
  return session.value?.secure !== false || !isForGood(choice);
}
