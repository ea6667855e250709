import { mebibyte } from '../../../../common/sizes.ts';
import { countOf, cutText } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { BootRecord } from '../../../../machine/companies/boot-record.ts';
import type { Finding } from '../../../storage/status-entry.ts';
import { gigabytes, programText, type RamWaitState, type Shortage } from '../../../turns/ram-gate/ram-report.ts';

const gibibyte = 1024 * mebibyte;
const lowDiskBytes = 2 * gibibyte;
const longMemoryWaitMs = 5 * minuteMs;

const shortageWords: Record<Shortage, string> = {
  ram: 'RAM is full',
  commit: "Windows' commit limit is nearly used up",
  pressure: 'the system reports memory pressure',
};

export function startFindings({ phase, attempts, lastError, repair }: BootRecord): Finding[] {
  const error = typeof lastError === 'string' ? cutText(lastError, 100) : '';
  if (repair) {
    const cause = error ? `${repair.code}: ${error}` : repair.code;
    return [['needs you', `the start is pinned to repair (${cause}) – the person presses Retry or restores data`]];
  }
  if (phase === 'starting') return [['waits', attempts > 1 ? `starting, attempt ${attempts}` : 'starting']];
  if (attempts <= 1 && !error) return [['ok', 'up']];
  const up = `up after ${countOf(Math.max(1, attempts), 'attempt')}`;
  return [['fallback', error ? `${up}; last error: ${error}` : up]];
}

export function memoryFindings(state: RamWaitState): Finding[] {
  const { waiting, waitedMs, short, freeMiB, commitUsedPct, relieved, apps = [] } = state;
  if (waitedMs < longMemoryWaitMs) return [];
  const details = presentTexts([
    short && shortageWords[short],
    `${gigabytes(freeMiB)} GB RAM free`,
    commitUsedPct !== undefined && `commit ${Math.round(commitUsedPct)} % used`,
  ]);
  const turns = countOf(waiting, 'turn waits', 'turns wait');
  const oldest = `${Math.floor(waitedMs / minuteMs)} min (${details.join(', ')})`;
  const clauses = [
    `${turns} for free memory, the oldest ${oldest} – each starts by itself when memory frees`,
    relieved && `Tamsel already closed ${relieved}`,
    apps.length > 0 && `biggest other apps: ${apps.map(programText).join(', ')} – ask the person to close one`,
  ];
  return [['waits', presentTexts(clauses).join('; ')]];
}

export function voiceFindings(state: string): Finding[] {
  if (state === 'ready') return [['ok', 'speech to text ready – dictation and recordings are heard']];
  if (state === 'off') return [['ok', 'speech to text is switched off']];
  return [
    [
      'needs you',
      'no speech to text – the person downloads the local model or connects an account (Settings › Models)',
    ],
  ];
}

export function sandboxFindings({ fix }: { fix?: string }): Finding[] {
  const off = 'off – websites in the browser are not walled off from this PC';
  if (fix) return [['needs you', `${off}; Settings › General has the command that fixes it`]];
  return [['fallback', `${off} (Tamsel was started with --no-sandbox)`]];
}

export function diskFindings(freeBytes: number): Finding[] {
  if (freeBytes >= lowDiskBytes) return [];
  const free = (Math.floor((freeBytes / gibibyte) * 10) / 10).toFixed(1);
  return [['needs you', `only ${free} GB free on this PC – make room (temp files, caches, build output)`]];
}
