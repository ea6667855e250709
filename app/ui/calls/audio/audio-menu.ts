import type { MenuItem, MenuSection } from '../../controls/menus/menu-sections.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { canCall } from '../../foundation/link/session.ts';
import { type CallAudio, canChooseSpeaker } from '../../voice/devices/call-audio.ts';
import { setCallOutput } from '../../voice/devices/call-speaker.ts';
import type { Device } from '../../voice/devices/device-chooser.ts';
import { canShare, sharedView, toggleShare, type ViewKind } from '../../voice/snapshots/shared-view.ts';
import { setCallInput } from '../../voice/talk/set-call-input.ts';
import { audioRoutes, routeLabel, setAudioRoute } from './audio-routes.ts';

interface AudioMenu {
  compact: boolean;
  chatId?: string;
  devices: { inputs: readonly Device[]; outputs: readonly Device[] };
  chosen: CallAudio;
  onChosen(): void;
  onConnect?(): void;
}

export function audioMenu({ compact, chatId, devices, chosen, onChosen, onConnect }: AudioMenu): MenuSection[] {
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
