import { useRef, useState } from 'preact/hooks';
import { Button } from '../../controls/button.tsx';
import { Icon } from '../../controls/icon.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { LazyMenu } from '../../controls/menus/lazy-menu.ts';
import { canCall } from '../../foundation/link/session.ts';
import { canChooseSpeaker, listAudioDevices, readCallAudio } from '../../voice/devices/call-audio.ts';
import type { Device } from '../../voice/devices/device-chooser.ts';
import { RoundButton } from '../round-button.tsx';
import { audioMenu } from './audio-menu.ts';
import { AudioPortHint } from './audio-port-hint.tsx';
import { audioRoutes, nextAudioRoute, requestAudioRoutes, routeLabel, soundCaption } from './audio-routes.ts';

interface AudioLineProps {
  /** A round button in a running call. */
  compact?: boolean;
  /** The chat in whose call the screen or camera can be shown. */
  chatId?: string;
}

export function AudioLine({ compact = false, chatId }: AudioLineProps) {
  const { button, popover } = usePopover();
  const [devices, setDevices] = useState<{ inputs: Device[]; outputs: Device[] }>({ inputs: [], outputs: [] });
  const [chosen, setChosen] = useState(readCallAudio);
  const [hintOpen, setHintOpen] = useState(false);
  const place = useRef<HTMLSpanElement>(null);
  const known = audioRoutes.value;

  function open(event: { currentTarget: HTMLElement }): void {
    button.onClick(event);
    if (popover.open) return;
    void listAudioDevices().then(setDevices);
    setChosen(readCallAudio());
    requestAudioRoutes();
  }

  const title = 'Audio devices';
  const summary = summaryOf(chosen, devices, known?.current);
  const opener = { ...button, 'aria-label': compact ? title : `${title} · ${summary}`, onClick: open };
  const sections = audioMenu({
    compact,
    chatId,
    devices,
    chosen,
    onChosen: () => setChosen(readCallAudio()),
    onConnect: canCall('calls.audioPort') ? () => setHintOpen(true) : undefined,
  });
  return (
    <span class="audio-line" ref={place}>
      {compact ? (
        <RoundButton icon="speaker-high" caption={nextAudioRoute(known) ? 'Audio' : soundCaption(known)} {...opener} />
      ) : (
        <Button variant="ghost" icon="speaker-high" {...opener}>
          <span class="ellipsis">{summary}</span>
          <Icon name="caret-down" size={12} />
        </Button>
      )}
      <LazyMenu {...popover} label={title} placement="top-start" width={300} sections={sections} />
      <AudioPortHint open={hintOpen} anchor={place.current} onClose={() => setHintOpen(false)} />
    </span>
  );
}

type Devices = { inputs: readonly Device[]; outputs: readonly Device[] };

function summaryOf(chosen: { input?: string; output?: string }, { inputs, outputs }: Devices, route?: string): string {
  const labelOf = (devices: readonly Device[], id?: string) =>
    devices.find((device) => device.id === id)?.label || 'Default';
  const microphone = `Mic: ${labelOf(inputs, chosen.input)}`;
  if (route) return `Sound: ${routeLabel(route)} · ${microphone}`;
  return canChooseSpeaker() ? `Speaker: ${labelOf(outputs, chosen.output)} · ${microphone}` : microphone;
}
