import { randomBytes } from 'node:crypto';
import { Redactor } from '../runtime/security/secrets/masking/redactor.ts';
import { medianTime, report } from './measure.ts';

const runs = 15;

export async function run(): Promise<void> {
  const [few, many] = [redactorWith(10), redactorWith(1000)];
  const [page, book] = [toolOutput(100_000), toolOutput(1_000_000)];
  const time = (redactor: Redactor, text: string) => medianTime(runs, () => redactor.redact(text));
  await time(many, page);

  const withMany = await time(many, book);
  const ours = { label: 'masking 1 MB with 1,000 secrets', value: withMany };
  report('ms', ours, { label: 'with 10 secrets', value: await time(few, book) });
  report('ms', ours, { label: 'ten times 100 KB', value: 10 * (await time(many, page)) });

  const lines = page.split('\n');
  const byLine = (redactor: Redactor) => medianTime(runs, () => lines.map((line) => redactor.redact(line)));
  const short = { label: `masking ${lines.length} short texts with 1,000 secrets`, value: await byLine(many) };
  report('ms', short, { label: 'with 10 secrets', value: await byLine(few) });
}

/** Keys that share a prefix, passwords, PINs and two-factor keys. The first is in the text. */
function redactorWith(count: number): Redactor {
  const redactor = new Redactor();
  redactor.set('shown', 'the-Passw0rd-that-shows');
  for (let n = 1; n < count; n++) {
    const random = randomBytes(48).toString('base64url');
    const values = [`sk-live-key-${random}`, random.slice(0, 8 + (n % 24)), String(100_000 + n)];
    const value = values[n % 4];
    if (value) redactor.set(`sec_${n}`, value);
    else redactor.setSetupKey(`sec_${n}`, random.toUpperCase().replace(/[^A-Z2-7]/g, 'A'));
  }
  return redactor;
}

/** Prose, digests, labels, a near miss and a stored value. */
function toolOutput(length: number): string {
  const block = () =>
    [
      'The quarterly report is in the shared folder, and the figures for March still need a second look.',
      `commit ${randomBytes(20).toString('hex')} src/app/main.ts +12 -4`,
      `Authorization: ${randomBytes(30).toString('base64')} was sk-live-key-revoked`,
      'PIN: 1234, password: the-Passw0rd-that-shows',
    ].join('\n');
  let text = '';
  while (text.length < length) text += `${block()}\n`;
  return text;
}
