import { expect, test } from 'vitest';
import { secretHandlePattern } from '../../../../common/secrets/secret-handles.ts';
import { randomNumbers } from '../../../../tests/support/random-numbers.ts';
import { settled } from '../../../../tests/support/test-turns.ts';
import { secretsCompany } from './secrets.test-support.ts';

const runs = Number(process.env.RUNS ?? 1);
const stepsOfRun = 30;

/**
 * A person with few passwords for many accounts tells an agent one after the other, changes them and deletes them. The agent
 * stores what it reads, which is a handle once any account has that password. `RUNS` plays more of them.
 */
test('each account keeps its own password, whatever others have the same', { timeout: 60_000 * runs }, async () => {
  for (let run = 1; run <= runs; run++) {
    const { services, call, say, conversationId } = await secretsCompany();
    const { secrets } = services;
    const below = randomNumbers(run);
    const any = <Item>(items: readonly Item[]): Item => items[below(items.length)]!;
    const told = new Map<string, string>();
    const played: string[] = [];

    const groupOf = (account: string) => {
      const [site, username] = account.split(' ');
      return secrets
        .groups()
        .find(({ id, source }) => source === site && secrets.store.fieldsOf(id).some(({ hint }) => hint === username));
    };
    const save = async (account: string, value: string) => {
      const [source = '', username] = account.split(' ');
      const going = call('secrets.save', { name: source, description: 'A login', source, username, value });
      let isDone = false;
      const done = going.finally(() => {
        isDone = true;
      });
      while (!isDone) {
        for (const { id } of services.security.requests()) services.security.answer(id, 'once');
        await settled();
      }
      return done;
    };

    for (let step = 0; step < stepsOfRun; step++) {
      const account = `${any(['films.example', 'bank.example', 'library.example'])} ${any(['anna', 'peter'])}`;
      const password = any(['summer-2024', 'correct-horse-9', 'Mein Hund Bello']);
      const group = groupOf(account);
      if (!group) {
        played.push(`tell ${account} ${password}`);
        await say(conversationId, `For ${account}: ${password}`);
        const { text } = await call('chat.read');
        const shown = text.split(`For ${account}: `).at(-1)!;
        let value = shown.startsWith('secret://') ? shown.match(secretHandlePattern)![0] : password;
        let saved = await save(account, value);
        // The site may have the password for another account, whose handle the refusal names.
        if (saved.isError) {
          value = saved.text.match(secretHandlePattern)?.find((handle) => handle !== value) ?? value;
          saved = await save(account, value);
        }
        expect(saved.isError, `${played.join('\n')}\n${saved.text}`).toBe(false);
        told.set(account, password);
      } else if (below(2)) {
        played.push(`change ${account} ${password}`);
        const fields = [{ field: 'password', kind: 'password' as const, value: password }];
        await secrets.saveGroup({ id: group.id, fields });
        told.set(account, password);
      } else {
        played.push(`delete ${account}`);
        secrets.removeGroup(group.id);
        told.delete(account);
      }

      const stored = new Map<string, string>();
      for (const { id, source } of secrets.groups()) {
        const [user, secret] = secrets.store.fieldsOf(id);
        stored.set(`${source} ${user?.hint}`, await secrets.use(secret!.id, 'human'));
      }
      expect([...stored].sort(), played.join('\n')).toEqual([...told].sort());
    }
  }
});
