import { clamp } from '../../../../common/clamp.ts';
import { eachField } from '../../../../common/columns.ts';
import { asNumber, asObject, asText, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { isPlanProvider } from '../../../../common/models/providers.ts';
import type {
  Account,
  ResetCredit,
  ResetCredits,
  UsageLimits,
  UsageWindow,
} from '../../../../common/records/account.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { Services } from '../../../services.ts';
import type { Arrival, HowWritten, RecordKind, ReportChange } from '../sync-kind.ts';

const maxListed = 20;
const maxName = 64;
const maxText = 200;

type Needs = Pick<Services, 'accounts' | 'devices' | 'clock' | 'bus'>;

/** How much of each plan is used, as the PC that asked last was told. */
export class ReadingsKind implements RecordKind {
  readonly name = 'readings';

  constructor(private readonly services: Needs) {}

  keys(): string[] {
    return this.services.accounts.list().flatMap((account) => (isShared(account) ? account.id : []));
  }

  read(key: string): JsonObject | undefined {
    const account = this.services.accounts.get(key);
    if (!account?.limits || !isShared(account)) return undefined;
    const { stale: _, partial: __, ...limits } = account.limits as UsageLimits & { stale?: boolean };
    return { limits };
  }

  has(key: string): boolean {
    return this.services.accounts.get(key) !== undefined;
  }

  write(key: string, { limits }: JsonObject, { from }: Arrival): HowWritten {
    const { accounts, devices: mesh, clock } = this.services;
    const account = accounts.get(key);
    if (!account || !isPlanProvider(account.provider)) return undefined;
    const now = clock.now();
    const ahead = mesh.samples.read(from.id, now)?.offsetMs ?? 0;
    const reading = readLimits(limits);
    if (!reading) throw new Error('not a reading');
    const readAt = Math.min(reading.readAt, now + ahead + minuteMs) - ahead;
    if ((account.limits?.readAt ?? Number.NEGATIVE_INFINITY) < readAt)
      accounts.updateLimits(key, { ...reading, readAt });
    return undefined;
  }

  drop(): void {}

  emit(): void {}

  listen(report: ReportChange): () => void {
    return this.services.bus.on('account.upserted', (account) => {
      if (isShared(account)) report(this.name, account.id);
    });
  }
}

function isShared({ provider, limits, thisPcOnly }: Account): boolean {
  return isPlanProvider(provider) && limits !== undefined && !thisPcOnly;
}

function readLimits(value: unknown): UsageLimits | undefined {
  const { windows, readAt, resets, overageUntil } = asObject(value);
  const at = asNumber(readAt);
  const read = listOf(windows, readWindow);
  const credits = resets === undefined ? undefined : readResets(resets);
  if (at === undefined || !read || (resets !== undefined && !credits)) return undefined;
  const whole = { windows: read, readAt: at, resets: credits, overageUntil: asNumber(overageUntil) };
  return eachField<Omit<UsageLimits, 'partial'>>(whole);
}

function readWindow({ name, windowMinutes, usedPercent, resetsAt }: JsonObject): UsageWindow | undefined {
  const [minutes, used] = [asNumber(windowMinutes), asNumber(usedPercent)];
  const isWhole = isTextUpTo(maxName, name) && (resetsAt === undefined || asNumber(resetsAt) !== undefined);
  if (!isWhole || minutes === undefined || used === undefined) return undefined;
  return eachField<UsageWindow>({
    name: asText(name),
    windowMinutes: minutes,
    usedPercent: clamp(used, 0, 100),
    resetsAt: asNumber(resetsAt),
  });
}

function readResets(value: unknown): ResetCredits | undefined {
  const { available, credits } = asObject(value);
  const count = asNumber(available);
  const read = credits === undefined ? undefined : listOf(credits, readCredit);
  if (count === undefined || (credits !== undefined && !read)) return undefined;
  return eachField<ResetCredits>({ available: Math.max(0, Math.round(count)), credits: read });
}

function readCredit({
  id,
  title,
  expiresAt,
}: JsonObject): { id: string; title?: string; expiresAt?: number } | undefined {
  const hasTitle = title === undefined || isTextUpTo(maxText, title);
  if (!isTextUpTo(maxText, id) || !hasTitle || (expiresAt !== undefined && asNumber(expiresAt) === undefined))
    return undefined;
  return eachField<ResetCredit>({ id: asText(id), title: asText(title) || undefined, expiresAt: asNumber(expiresAt) });
}

/** Nothing when one member is none, or there are too many. */
function listOf<T>(value: unknown, read: (member: JsonObject) => T | undefined): T[] | undefined {
  if (!Array.isArray(value) || value.length > maxListed) return undefined;
  const members = value.flatMap((member) => (isPlainObject(member) ? (read(member) ?? []) : [])) as T[];
  return members.length === value.length ? members : undefined;
}

function isTextUpTo(max: number, value: unknown): boolean {
  return typeof value === 'string' && value !== '' && value.length <= max;
}
