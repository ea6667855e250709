import type { CallVoice } from '../../../../common/records/call.ts';
import { voiceEngineLabels } from '../../../../common/records/voice-offer.ts';
import { Button } from '../../controls/button.tsx';
import { RadioRow } from '../../controls/choices/checkbox.tsx';
import { classes } from '../../controls/classes.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Icon } from '../../controls/icon.tsx';
import { Popover } from '../../controls/layers/popover.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { Facts } from '../../controls/layout/table.tsx';
import { canCall } from '../../foundation/link/session.ts';
import { isVoiceActive } from '../../voice/talk/talk-state.ts';
import { voiceLabel, voiceRows } from '../labels/voice-labels.ts';
import { callEngines, chosenVoiceEngine, setVoiceEngine } from '../state/call-engines.ts';

interface EngineBadgeProps {
  chatId: string;
  voice?: CallVoice;
  elapsedMs: number;
}

/** The voice that runs, and what it costs. */
export function EngineBadge({ chatId, voice, elapsedMs }: EngineBadgeProps) {
  const { button, popover } = usePopover('dialog');
  const isOwn = isVoiceActive(chatId);
  return (
    <>
      <Button
        variant="ghost"
        title="Voice"
        class={classes('engine-badge', voice?.paid === 'api' && 'paid')}
        {...button}
      >
        <span class="ellipsis">
          {voiceLabel(voice, isOwn)}
          {voice?.unofficial && ' · unofficial'}
        </span>
        <Icon name="caret-down" size={12} />
      </Button>
      <Popover {...popover} label="Voice of this call" placement="bottom-end" width={300}>
        <div class="call-voice">
          {canCall('settings.update') && <VoiceChoice chatId={chatId} running={voice} />}
          <Facts
            facts={voiceRows(voice, elapsedMs, undefined, isOwn).map(({ label, value }) => [
              label,
              <span key={label} class={classes(value.includes('unofficial') && 'toned tone-warn')}>
                {value}
              </span>,
            ])}
          />
          {voice?.unofficial && (
            <small>
              Not an official OpenAI way – it may stop working. Turn it off in Settings → Models → your ChatGPT account.
            </small>
          )}
        </div>
      </Popover>
    </>
  );
}

function VoiceChoice({ chatId, running }: { chatId: string; running?: CallVoice }) {
  const { data } = useLoad(() => callEngines(chatId), [chatId]);
  if (!data) return <small>Loading voices…</small>;
  const pick = data.engines.find(({ id }) => id === (chosenVoiceEngine.value ?? data.auto));
  const isOther = running && pick && pick.id !== running.engine;
  return (
    <>
      {data.note && <small role="status">{data.note}</small>}
      <div role="radiogroup" aria-label="Voice">
        {data.engines.map(({ id, label, available, why }) => (
          <RadioRow
            key={id}
            name="call-voice"
            label={label}
            hint={available ? undefined : (why ?? 'Not available now')}
            checked={id === pick?.id}
            disabled={!available}
            onChange={() => setVoiceEngine(id)}
          />
        ))}
      </div>
      {isOther && (
        <small role="status">
          {pick.available
            ? 'Your pick takes over when you call next.'
            : `Meanwhile: ${voiceEngineLabels[running.engine]}.`}
        </small>
      )}
    </>
  );
}
