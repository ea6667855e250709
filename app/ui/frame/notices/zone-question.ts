import { effect, signal, untracked } from '@preact/signals';
import { asObject } from '../../../../common/json.ts';
import { listen, together } from '../../controls/listen.ts';
import { addNoticeProvider, noticePriority, type StatusNotice } from '../../controls/notices/notices.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { liveDataShown } from '../../data/load/store-state.ts';
import { isLedTogether } from '../../data/organisation.ts';
import { inFirstRun, settingsValue, updateSettings } from '../../data/settings.ts';
import { zoneCity } from '../../data/zone-names.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { readLocalJson, writeLocal } from '../../foundation/storage/local-store.ts';
import { afterLook, asksAbout, type ZoneAnswers } from './zone-answers.ts';

const key = 'ot.zone';
const pcZone = signal(zoneOfPc());
const answers = signal(readAnswers());

/** A PC that was taken to another zone changes nothing by itself: its person is asked once for each. */
export function startZoneQuestion(): () => void {
  const look = () => void (pcZone.value = zoneOfPc());
  return together(
    listen(window, 'focus', look),
    listen(document, 'visibilitychange', look),
    effect(noteAgreement),
    addNoticeProvider(zoneQuestion),
  );
}

function zoneQuestion(): StatusNotice | undefined {
  const [zone, setting] = [pcZone.value, settingOfNow()];
  if (!setting || inFirstRun.value || session.value?.kind === 'person' || !canCall('settings.update')) return undefined;
  if (!asksAbout(zone, setting, answers.value)) return undefined;
  const city = zoneCity(zone);
  const forWhom = isLedTogether.value ? ', for all who lead the company' : '';
  const use = () => runOrNotify(() => updateSettings({ profile: { timezone: zone } }), 'Could not save');
  const decline = () => keep({ ...answers.value, declined: [...answers.value.declined, zone] });
  return {
    id: 'time-zone',
    tone: 'info',
    priority: noticePriority.setup,
    text: `Use ${city} time, for routines too?`,
    detail: pcText(`This PC shows ${city} time. Tamsel goes by ${zoneCity(setting)} time${forWhom}.`),
    actions: [
      { label: 'Yes', run: use, primary: true },
      { label: 'No', run: decline },
    ],
  };
}

function noteAgreement(): void {
  const [zone, setting] = [pcZone.value, settingOfNow()];
  const before = untracked(() => answers.value);
  const next = setting ? afterLook(zone, setting, before) : before;
  if (next !== before) keep(next);
}

/** What an offline page holds may be old. */
function settingOfNow(): string | undefined {
  return liveDataShown.value ? settingsValue.value?.profile.timezone : undefined;
}

function keep(next: ZoneAnswers): void {
  answers.value = next;
  writeLocal(key, JSON.stringify(next));
}

function readAnswers(): ZoneAnswers {
  const { agreed, declined } = asObject(readLocalJson(key));
  return {
    agreed: typeof agreed === 'string' ? agreed : undefined,
    declined: Array.isArray(declined) ? declined.map(String) : [],
  };
}

function zoneOfPc(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC';
}
