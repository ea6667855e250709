import { useEffect, useLayoutEffect, useRef } from 'preact/hooks';
import { isPlainObject } from '../../../../common/json.ts';
import { permissionLabels } from '../../../../common/security/security-settings.ts';
import type { SecurityTopic } from '../../../../common/security/security-topics.ts';
import { maxSecurityTextChars } from '../../../../common/security/security-topics.ts';
import { Button } from '../../controls/button.tsx';
import { Callout } from '../../controls/callout.tsx';
import { TextAreaInput } from '../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useLatest } from '../../controls/hooks/use-latest.ts';
import { typedMap } from '../../data/storage/typed-map.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { canEditSettings } from '../settings-lock.ts';
import { FocusArea, LockButton, useGuardedChange } from './guarded-change.tsx';
import { isPlainNote, questionBefore, topicTextToSave } from './rules/agreements.ts';
import type { TopicTexts } from './use-topic-texts.ts';

/** What differs from the stored texts that it was written over, until it is saved. */
const typedTopics = typedMap(
  'security',
  (value): value is { text: string; over: string } =>
    isPlainObject(value) && typeof value.text === 'string' && typeof value.over === 'string',
);

interface TopicProps {
  texts: TopicTexts;
  topic: SecurityTopic;
}

interface TopicEditorProps extends TopicProps {
  /** A plain note has none. */
  title?: string;
  lines: number;
  placeholder?: string;
}

/** An agreement that stands on its own. */
export function TopicRow({ texts, topic }: TopicProps) {
  const size =
    topic === 'general' ? { lines: 8, placeholder: 'Describe when agents should ask you first' } : { lines: 4 };
  return (
    <div class="setting">
      <TopicEditor texts={texts} topic={topic} title={pcText(permissionLabels[topic])} {...size} />
    </div>
  );
}

/** The text under a switch. */
export function TopicNote({ texts, topic }: TopicProps) {
  const title = texts.mode === 'trust' ? 'Agreement' : 'Note for the team';
  const look = isPlainNote(texts.mode, topic) ? { lines: 2 } : { lines: 3, title };
  return <TopicEditor texts={texts} topic={topic} placeholder="Note for the team (optional)" {...look} />;
}

function TopicEditor({ texts, topic, title, lines, placeholder }: TopicEditorProps) {
  const area = useRef<HTMLDivElement>(null);
  const field = () => area.current?.querySelector('textarea');
  const key = `${texts.mode}.${topic}`;
  const edited = typedTopics.get(key);
  const discardEdit = () => typedTopics.delete(key);
  const question = questionBefore(texts.mode, topic);
  const guard = useGuardedChange(question !== undefined);
  const [busy, run] = useBusyAction();
  const stored = texts.entries?.find((entry) => entry.topic === topic);
  const writable = canEditSettings() && stored !== undefined && guard.state === 'open' && !busy;

  useLayoutEffect(() => void (guard.guarded && guard.state === 'open' && field()?.focus()), [guard.state]);
  // A field that goes with its page is not always told that it lost the focus.
  const latestLeave = useLatest(leave);
  useLayoutEffect(() => () => latestLeave.current(), []);

  // What a lost link or the end of the page kept from being saved is saved as soon as it can be.
  const isLoaded = stored !== undefined;
  useEffect(() => {
    const saveLeft = () => void (document.activeElement !== field() && latestLeave.current());
    if (isLoaded) saveLeft();
    return rpc.onOpen(saveLeft);
  }, [isLoaded]);

  async function save(text: string | null, over?: string): Promise<void> {
    if (await run(() => texts.save(topic, text, over), 'Could not save the text')) discardEdit();
  }

  function leave(): void {
    guard.lock();
    // Escape discards it right before the field is left, and nothing is drawn in between.
    const typed = typedTopics.peek(key);
    if (!writable || !typed) return;
    const changed = topicTextToSave(typed.over, typed.text, !title);
    if (changed === undefined) discardEdit();
    else void save(changed, typed.over);
  }

  function discard(): void {
    discardEdit();
    field()?.blur();
    guard.lock();
  }

  function reset(): void {
    discard();
    void save(null);
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || !writable) return;
    event.preventDefault();
    event.stopPropagation();
    discard();
  }

  return (
    <FocusArea class="topic-editor" onLeave={leave}>
      {title && (
        <div class="line wrap">
          <b>{title}</b>
          {canEditSettings() && (
            <span class="line">
              <Button
                variant="ghost"
                disabled={!writable || stored.isDefault}
                onMouseDown={(event) => event.preventDefault()}
                onClick={reset}
              >
                Reset to default
              </Button>
              <LockButton guard={guard} onDone={leave} />
            </span>
          )}
        </div>
      )}
      <div ref={area}>
        <TextAreaInput
          aria-label={title ?? placeholder}
          placeholder={stored ? placeholder : texts.error ? 'This text could not be read.' : 'Loading…'}
          rows={lines}
          maxChars={maxSecurityTextChars}
          spellcheck
          readOnly={!writable}
          // A locked field shows what is in force.
          value={(guard.state === 'open' ? edited?.text : undefined) ?? stored?.text ?? ''}
          onChange={(text) => typedTopics.set(key, { text, over: edited?.over ?? stored?.text ?? '' })}
          onKeyDown={onKeyDown}
        />
      </div>
      {guard.state === 'confirm' && (
        <div role="alert">
          <Callout tone="warn">{question}</Callout>
        </div>
      )}
    </FocusArea>
  );
}
