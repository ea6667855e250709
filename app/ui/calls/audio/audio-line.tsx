import './audio-port-hint.css';
import { useRef, useState } from 'preact/hooks';
import { Button } from '../../controls/button.tsx';
import { CopyBox } from '../../controls/copy-box.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Icon } from '../../controls/icon.tsx';
import { Popover } from '../../controls/layers/popover.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { LazyMenu } from '../../controls/menus/lazy-menu.ts';
import { type MenuItem, type MenuSection, sectionOf } from '../../controls/menus/menu-sections.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { type CallAudio, canChooseSpeaker, listAudioDevices, readCallAudio } from '../../voice/devices/call-audio.ts';
import { setCallOutput } from '../../voice/devices/call-speaker.ts';
import type { Device } from '../../voice/devices/device-chooser.ts';
import { canShare, sharedView, toggleShare, type ViewKind } from '../../voice/snapshots/shared-view.ts';
import { setCallInput } from '../../voice/talk/set-call-input.ts';
import { RoundButton } from '../round-button.tsx';
import { callErrorText } from '../state/call-errors.ts';
import {
  audioRoutes,
  nextAudioRoute,
  requestAudioRoutes,
  routeLabel,
  setAudioRoute,
  soundCaption,
} from './audio-routes.ts';

const sample =
  'ffmpeg -i in.wav -f s16le -ar 24000 -ac 1 - | ot call pipe --chat <chat> | ffplay -f s16le -ar 24000 -ac 1 -';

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

interface AudioMenu {
  compact: boolean;
  chatId?: string;
  devices: { inputs: readonly Device[]; outputs: readonly Device[] };
  chosen: CallAudio;
  onChosen(): void;
  onConnect?(): void;
}

function audioMenu({ compact, chatId, devices, chosen, onChosen, onConnect }: AudioMenu): MenuSection[] {
  const known = audioRoutes.value;
  const hasRoutes = known !== undefined && known.routes.length > 0;
  const sections: MenuSection[] = [];
  if (chatId && canCall('calls.share'))
    sections.push({ title: 'Show in the call', items: (['screen', 'camera'] as const).flatMap(shareItem(chatId)) });
  if (hasRoutes && !compact) sections.push({ title: 'Sound from', items: known.routes.map(routeItem) });
  else if (!hasRoutes && canChooseSpeaker())
    sections.push({ title: 'Speaker', items: deviceItems(devices.outputs, chosen.output, 'Speaker', setCallOutput) });
  sections.push({ title: 'Microphone', items: deviceItems(devices.inputs, chosen.input, 'Microphone', setCallInput) });
  if (onConnect) sections.push(sectionOf([{ label: 'Connect another app…', icon: 'plug', onSelect: onConnect }]));
  return sections;

  function deviceItems(list: readonly Device[], current = '', name: string, set: (id: string) => unknown): MenuItem[] {
    return [{ id: '', label: 'Default' }, ...list].map(({ id, label }) => ({
      label: label || 'Unnamed device',
      checked: id === current,
      async onSelect() {
        await runOrNotify(() => set(id), `${name} not changed`);
        onChosen();
      },
    }));
  }
}

function shareItem(chatId: string) {
  return (kind: ViewKind): MenuItem[] => {
    if (!canShare(kind)) return [];
    const shown = sharedView.value;
    return [
      {
        label: kind === 'screen' ? 'Show my screen' : 'Show camera',
        icon: kind === 'screen' ? 'monitor' : 'camera',
        checked: shown?.kind === kind && shown.conversationId === chatId,
        onSelect: () => toggleShare(chatId, kind),
      },
    ];
  };
}

function routeItem(route: string): MenuItem {
  return {
    label: routeLabel(route),
    checked: route === audioRoutes.value?.current,
    onSelect: () => setAudioRoute(route),
  };
}

interface AudioPortHintProps {
  open: boolean;
  anchor: HTMLElement | null;
  onClose(): void;
}

/** How another program on the PC joins a call's sound. */
function AudioPortHint({ open, anchor, onClose }: AudioPortHintProps) {
  const title = 'Connect another app';
  return (
    <Popover open={open} anchor={anchor} onClose={onClose} label={title} placement="top-start" width={320}>
      <div class="audio-port-hint">
        <b>{title}</b>
        <PortState onClose={onClose} />
      </div>
    </Popover>
  );
}

function PortState({ onClose }: Pick<AudioPortHintProps, 'onClose'>) {
  const { data, loading } = useLoad(async () => {
    try {
      const { on, url } = await rpc.call('calls.audioPort', {});
      return { url: on ? url : undefined };
    } catch (error) {
      return { note: callErrorText(error) };
    }
  }, []);
  if (loading || !data) return <small>Loading…</small>;
  if (data.url)
    return (
      <>
        <p>{pcText('Another app on this PC can call a chat over the Audio Port, while no call runs there:')}</p>
        <CopyBox text={data.url} />
        <CopyBox text={sample} />
      </>
    );
  if (data.note) return <p role="status">{data.note}</p>;

  function openSettings(): void {
    onClose();
    goTo.settings('calls');
  }
  return (
    <>
      <p>
        Pick a virtual cable (for example VB-Audio's "CABLE Input") as the speaker above, or turn on the Audio Port for
        apps that speak PCM.
      </p>
      <Button onClick={openSettings}>Settings → Calls</Button>
    </>
  );
}
