import { expect, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { engineCwdDir } from '../../storage/data-paths.ts';

test.each([
  ['reads', 'engine-cwd'],
  ['asks', 'home'],
] as const)(
  'an engine whose own tools say "%s" starts a colleague’s turn in %s, and the owner’s in the home project',
  async (ownTools, theirs) => {
    const caps = { sessions: true, dynamicTools: true, ownTools };
    const { services, mara, ann, say, next } = await testTurns({ engine: { caps } });
    const home = tempFolder();
    services.agentCore.setHome(mara, home);
    for (const [person, cwd] of [
      ['human', home],
      [ann, theirs === 'home' ? home : engineCwdDir(services.paths)],
    ] as const) {
      say(openDirectChat(services, person, mara) ?? '', 'What is in your project?', { authorId: person });
      const turn = await next();
      expect(turn.cwd).toBe(cwd);
      await turn.end('Done.');
    }
    // The workspace is open to colleagues.
    services.agentCore.setHome(mara, '');
    say(openDirectChat(services, ann, mara) ?? '', 'And there?', { authorId: ann });
    expect((await next()).cwd).toBe(services.paths.workspace);
  },
);
