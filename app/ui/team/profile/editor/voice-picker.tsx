import { useEffect, useRef } from 'preact/hooks';
import type { VoiceSample } from '../../../../../common/methods/agents.ts';
import { voicesForAccounts } from '../../../../../common/models/realtime-voices.ts';
import { Button } from '../../../controls/button.tsx';
import { Field } from '../../../controls/fields/field.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { Select } from '../../../controls/select/select.tsx';
import { playAlone } from '../../../conversation/attachments/playing-audio.ts';
import { bytesOfBase64 } from '../../../data/files/base64.ts';
import { accountList } from '../../../data/models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { spansProviders, voiceOptions } from './voice-options.ts';

export function VoicePicker({ value, onChange }: { value: string; onChange(voice: string): void }) {
  const offered = voicesForAccounts(accountList.value);
  const [loading, run] = useBusyAction();
  const play = useSamplePlayer();
  const elsewhere = spansProviders(offered) ? ' On the other provider it sounds like the nearest voice there.' : '';
  const playSample = () =>
    run(async () => play(await rpc.call('agents.voiceSample', { voice: value })), 'Could not play the voice');
  return (
    <Field label="Voice" hint={`The voice in calls and in speech files.${elsewhere}`}>
      {({ id }) => (
        <div class="voice">
          <Select
            id={id}
            label="Voice"
            placeholder="Not chosen yet"
            value={value}
            options={voiceOptions(offered, value)}
            onChange={onChange}
          />
          <Button large icon="play" aria-label="Play this voice" disabled={!value} busy={loading} onClick={playSample}>
            Play
          </Button>
        </div>
      )}
    </Field>
  );
}

/** Plays one sample at a time, and none once the view has gone. */
function useSamplePlayer(): (sample: VoiceSample) => Promise<void> {
  const player = useRef<{ sound?: HTMLAudioElement; gone?: true }>({}).current;

  function release(): void {
    player.sound?.pause();
    if (player.sound) URL.revokeObjectURL(player.sound.src);
  }

  useEffect(
    () => () => {
      player.gone = true;
      release();
    },
    [],
  );

  return async ({ audio, mime }) => {
    if (player.gone) return;
    release();
    player.sound = new Audio(URL.createObjectURL(new Blob([bytesOfBase64(audio)], { type: mime })));
    player.sound.onended = release;
    playAlone(player.sound);
    await player.sound.play();
  };
}
