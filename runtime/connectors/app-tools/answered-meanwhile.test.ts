import { expect, test } from 'vitest';
import { RandomPost } from '../mail/random/random-post.test-support.ts';
import { openMailbox } from '../mail/tools/mailbox-connector.ts';
import { mailbox, playedCompany } from '../played-apps.test-support.ts';

const letter = (id: number, more = '') =>
  `From: Eva <eva@y.example>\nTo: ${mailbox.address}\nSubject: Chairs\nMessage-ID: <${id}@y.example>\n${more}\nFor Friday?`;
const answer = `From: ${mailbox.address}\nTo: eva@y.example\nSubject: Re: Chairs\nIn-Reply-To: <1@y.example>\n\nNo.`;

/** A company at a mail provider that the person's phone uses too. */
async function withPost() {
  const post = new RandomPost(() => 'fine');
  const servers = await post.open();
  post.receive(letter(1));
  const company = await playedCompany({ mail: { Shop: { ...mailbox, ...servers } } });
  const { services, played, restart } = company;
  played.connect = (target, signal) =>
    target.kind === 'mail' ? openMailbox(target, { signal, copyMs: 0 }) : expect.fail('No mailbox');
  await restart();
  await services.apps.idle();
  services.settings.update({ security: { mode: 'secure' } });
  const question = async () => {
    await expect.poll(() => services.security.requests()).toHaveLength(1);
    return services.security.requests()[0]!;
  };
  return { ...company, post, question };
}

type Post = Awaited<ReturnType<typeof withPost>>['post'];

const events: [string, (post: Post) => void, sent: number][] = [
  ['nobody wrote', () => {}, 1],
  ['the person answered on their phone', ({ sent }) => sent.mails.push({ uid: 99, raw: answer, time: new Date() }), 0],
  ['she wrote again', (post) => post.receive(letter(2, 'References: <1@y.example>\n')), 0],
];

test.each(events.flatMap(([what, befall, sent]) => ['at once', 'late'].map((when) => ({ what, when, befall, sent }))))(
  'of a reply that was allowed $when after $what, $sent go out',
  async ({ when, befall, sent }) => {
    const { services, call, post, question } = await withPost();
    const reply = () => call('app.shop.reply', { id: 'INBOX/7/1', text: 'Yes, ten.' });
    let step = reply();
    const { id } = await question();
    if (when === 'late') {
      services.security.endWaits(call.turn.runId);
      await step;
    }
    befall(post);
    services.security.answer(id, 'once');
    if (when === 'late') step = reply();
    if (when === 'late' && sent === 0) services.security.answer((await question()).id, 'decline');
    expect([(await step).isError, post.delivered.length]).toEqual([sent === 0, sent]);
  },
);

test('whoever is asked again after their own answer reads of it', async () => {
  const { services, call, post, question } = await withPost();
  const reply = () => call('app.shop.reply', { id: 'INBOX/7/1', text: 'Yes, ten.' });
  const first = reply();
  const { id, text } = await question();
  events[1]![1](post);
  services.security.answer(id, 'once');
  expect((await first).text).toContain('Not sent: while the person was asked, the letter was answered');
  const again = reply();
  const second = await question();
  expect([text, second.text].map((one) => one?.includes('was answered before'))).toEqual([false, true]);
  services.security.answer(second.id, 'decline');
  await again;
});
