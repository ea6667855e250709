import { useState } from 'preact/hooks';
import {
  isAlways,
  isForGood,
  type RequestChoice,
  type RequestOption,
} from '../../../../common/records/security-request.ts';
import { foldLong } from '../../../../common/text/fold-long.ts';
import { Button } from '../../controls/button.tsx';
import { Icon } from '../../controls/icon.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { LazyMenu } from '../../controls/menus/lazy-menu.ts';
import { Verbatim } from '../../controls/verbatim.tsx';
import { LinkedPicture } from '../../data/files/linked-picture.tsx';
import { session } from '../../foundation/link/session.ts';
import './request-answers.css';

interface RequestAnswersProps {
  /** All that is asked for. No yes is offered without it, nor before it was opened where it is long. */
  text: string;
  /** The stored pictures that go along. */
  pictures?: readonly string[];
  options: readonly RequestOption[];
  busy: boolean;
  send(option: RequestOption): unknown;
}

const variants: Partial<Record<RequestChoice, 'primary'>> = { once: 'primary' };

/**
 * What an agent's step hands over and the answers to it, wherever it is shown. What opens something for good stands a step apart,
 * and is asked once more when it opens more than a place.
 */
export function RequestAnswers({ text, pictures = [], options, busy, send }: RequestAnswersProps) {
  const [opened, setOpened] = useState<string>();
  const folded = opened === text ? undefined : foldLong(text);
  const open = options.filter(({ value }) => isOpenHere(value) && (!folded || value === 'decline'));
  return (
    <>
      {text && <Verbatim text={folded?.start ?? text} label="What is asked for" whole />}
      {folded && (
        <>
          <Button variant="primary" onClick={() => setOpened(text)}>
            Show the {folded.left} between
          </Button>
          <Verbatim text={folded.end} label="How it ends" whole />
          <small>You can allow this once you have opened all of it.</small>
        </>
      )}
      {pictures.length > 0 && (
        <div class="request-pictures line wrap">
          {pictures.map((id) => (
            <LinkedPicture key={id} id={id} />
          ))}
        </div>
      )}
      <Answers options={open} busy={busy} send={send} />
    </>
  );
}

function Answers({ options: open, busy, send }: Omit<RequestAnswersProps, 'text'>) {
  const { button, popover } = usePopover();
  const [sure, setSure] = useState<RequestOption>();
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
