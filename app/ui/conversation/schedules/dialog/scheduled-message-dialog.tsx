import { useEffect, useState } from 'preact/hooks';
import { lineLevels, messageLevels } from '../../../../../common/chats/line-levels.ts';
import { maxBodyLength } from '../../../../../common/chats/line-limits.ts';
import { errorText } from '../../../../../common/errors.ts';
import { humanId } from '../../../../../common/ids.ts';
import { asObject } from '../../../../../common/json.ts';
import type { Schedule } from '../../../../../common/records/schedule.ts';
import { resolveZone } from '../../../../../common/time/zone.ts';
import { Button } from '../../../controls/button.tsx';
import { Chip } from '../../../controls/chip.tsx';
import { Segmented } from '../../../controls/choices/segmented.tsx';
import { Field } from '../../../controls/fields/field.tsx';
import { TextArea } from '../../../controls/fields/text-field.tsx';
import { pastedWords } from '../../../controls/hooks/pasted-words.ts';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { textOver, useDraftState } from '../../../controls/hooks/use-draft.ts';
import { Dialog } from '../../../controls/layers/dialog.tsx';
import { DialogActions } from '../../../controls/layers/dialog-actions.tsx';
import { Select } from '../../../controls/select/select.tsx';
import { useNow } from '../../../controls/use-now.ts';
import { authorName } from '../../../data/organisation.ts';
import { writeWidgetDraft } from '../../../data/storage/widget-drafts.ts';
import { holdOpen } from '../hold-open.ts';
import { ScheduleBar } from '../schedule-bar.tsx';
import { nowScheduleForm, type ScheduleForm, scheduleFormKey, scheduleFromForm } from '../schedule-form.ts';
import { scheduleRuleText } from '../schedule-phrase.ts';
import { useSchedulePreview } from '../use-schedule-preview.ts';
import type { ScheduleDraft, ScheduleTarget } from './schedule-target.ts';
import { firstScheduleDraft, saveScheduleDraft, scheduleChatOptions } from './schedule-target.ts';
import './scheduled-message-dialog.css';

const sendLevels = messageLevels.map((value) => ({ value, label: lineLevels[value].label }));

export function ScheduledMessageDialog({ target, onClose }: { target: ScheduleTarget | undefined; onClose(): void }) {
  const { edit, copyOf } = target ?? {};
  const title =
    edit?.kind === 'reminder' ? 'Edit reminder' : `${edit ? 'Edit' : copyOf ? 'Duplicate' : 'New'} scheduled message`;
  return (
    <Dialog class="scheduled-message" open={target !== undefined} width={560} title={title} onClose={onClose}>
      {target && <ScheduledMessageForm key={`${edit?.id}:${copyOf?.id}`} target={target} onClose={onClose} />}
    </Dialog>
  );
}

function ScheduledMessageForm({ target, onClose }: { target: ScheduleTarget; onClose(): void }) {
  const { edit } = target;
  useEffect(() => edit && holdOpen(edit.id), [edit?.id]);
  const source = edit ?? target.copyOf;
  const [first] = useState(() => firstScheduleDraft(target));
  const chats = scheduleChatOptions(source);
  const draftKey = `schedule.${source?.id ?? 'new'}${target.copyOf ? '.copy' : ''}`;
  // Words that wait here wait for the chat that they were written for.
  const [{ text, chatId }, changeWords] = useDraftState(draftKey, (draft) => {
    const text = textOver(first.text, draft);
    const chat = text === first.text ? undefined : chats.find(({ value }) => value === asObject(draft).chatId);
    return { text, over: first.text, chatId: chat?.value ?? first.chatId };
  });
  const [form, setForm] = useState(first);
  const [error, setError] = useState('');
  const [busy, run] = useBusyAction();
  const change = (patch: Partial<ScheduleDraft>) => setForm((old) => ({ ...old, ...patch }));
  const { level, when } = form;
  const now = useNow(10_000);
  const spec = when && scheduleFromForm(when, now).spec;
  const preview = useSchedulePreview(spec);
  const isReminder = edit?.kind === 'reminder';
  const owner = edit && edit.ownerId !== humanId ? authorName(edit.ownerId) : undefined;
  const isSendable = text.trim() && text.length <= maxBodyLength;
  const ready = isSendable && (chatId || isReminder) && (when ? spec && !preview.error : edit);

  function end(): void {
    writeWidgetDraft(draftKey, undefined);
    onClose();
  }

  async function send(): Promise<void> {
    const keepsRule = edit && when && first.when && scheduleFormKey(when) === scheduleFormKey(first.when);
    await saveScheduleDraft(target, { ...form, chatId, text }, keepsRule ? undefined : spec).then(end, (failure) =>
      setError(errorText(failure)),
    );
  }

  return (
    <div class="stack">
      {isReminder ? (
        <p class="muted">Wakes {owner ?? 'its agent'} with this note at its time; it is not posted in a chat.</p>
      ) : (
        <Field label="Chat">
          {({ id }) => (
            <Select
              id={id}
              label="Chat"
              value={chatId}
              options={chats.length > 0 ? chats : [{ value: '', label: 'No chat yet' }]}
              onChange={(chatId) => changeWords((old) => ({ ...old, chatId }))}
            />
          )}
        </Field>
      )}
      <TextArea
        label={isReminder ? 'Note' : owner ? `Text (posted as ${owner})` : 'Text'}
        autofocus
        rows={4}
        maxChars={maxBodyLength}
        value={text}
        onChange={(text) => changeWords((old) => ({ ...old, text }))}
        {...pastedWords((words) => change({ pasted: [...form.pasted, words] }))}
        data-draft
      />
      {!isReminder && (
        <Field label="Level">
          {() => <Segmented label="Level" value={level} options={sendLevels} onChange={(level) => change({ level })} />}
        </Field>
      )}
      <Field label="When">
        {() =>
          when ? (
            <ScheduleBar
              form={when}
              preview={preview}
              editing={edit !== undefined}
              onChange={(patch) => change({ when: { ...when, ...patch } })}
            />
          ) : (
            <div class="line wrap">
              <span class="muted">
                {source && scheduleRuleText(source.spec)} –{' '}
                {edit ? 'kept as it is' : 'cannot be copied exactly, choose a new rule'}
              </span>
              <Chip onClick={() => change({ when: newRule(source) })}>New rule</Chip>
            </div>
          )
        }
      </Field>
      <DialogActions message={error}>
        <Button large onClick={end}>
          Cancel
        </Button>
        <Button large variant="primary" busy={busy} disabled={!ready} onClick={() => run(send)}>
          {edit ? 'Save' : 'Schedule'}
        </Button>
      </DialogActions>
    </div>
  );
}

function newRule(source: Schedule | undefined): ScheduleForm {
  return { ...nowScheduleForm(Date.now(), resolveZone()), opened: source?.spec ?? {} };
}
