import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { writeFiles } from '../../../../tests/support/folder-files.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';

test.runIf(process.platform !== 'win32')(
  'in Secure mode a command asks unless it does what the tools for files may do unasked',
  async () => {
    const { services, mara, chat } = await testCompany();
    const { outside, paths } = services;
    services.settings.update({ security: { mode: 'secure' } });
    writeFiles(outside.home, { 'pin.txt': '4711', 'bin/tool': '' });
    writeFiles(paths.workspace, { 'a.pdf': 'a', 'b.pdf': 'b', 'test.sh': 'echo ok', 'more.sh': 'echo more' });
    writeFiles(paths.workspace, { 'x/y/pin.txt': 'mine', 'x/pin.txt': 'mine', 'x/test.sh': 'echo', 'pin.txt': 'mine' });
    writeFiles(paths.workspace, { 'new/skills/tea/SKILL.md': '', 'x/y/z.txt': '' });
    writeFiles(paths.workspace, { 'old/--target-directory=..': '', 'old/test.sh': 'echo old', 'old/to': '' });
    // Where it lies it leads to a file of the workspace.
    symlinkSync('../../pin.txt', join(paths.workspace, 'x', 'y', 'away'));
    for (const name of ['link.txt', '-link']) symlinkSync(join(outside.home, 'pin.txt'), join(paths.workspace, name));
    const call = toolsOf(services, mara, { conversationId: chat([mara]) });
    const asks = async (args: object) => {
      let isDone = false;
      const going = call('shell.exec', args as never).finally(() => {
        isDone = true;
      });
      await expect.poll(() => isDone || services.security.requests().length > 0, { interval: 5 }).toBe(true);
      const asked = services.security.requests();
      for (const { id } of asked) services.security.answer(id, 'decline');
      await going;
      return asked.length > 0;
    };
    const free = [
      'ls -l; echo; cat a.pdf b.pdf | wc -c',
      'mkdir -p "bills (new)" && mv *.pdf "bills (new)/" && ls "bills (new)"',
      'mv "bills (new)/a.pdf" . && cp a.pdf c.pdf && mv -n c.pdf a.pdf',
      'cd x && ls -la --time-style=long-iso; cat "../bills (new)/b.pdf"',
      'find . -type f -name "*.pdf" -mtime -7 | head -n 5; du -d 1 -h .; stat -c%s a.pdf',
    ];
    const asking = [
      // Another place, by whatever way.
      'cat ~/pin.txt',
      'cat link.txt',
      'wc --files0-from=../../pin.txt',
      'cat -- a.pdf -link',
      'echo ~/*',
      'test -e ~/pin.txt && echo yes',
      '(test -e ~/pin.txt) && ls',
      'echo ~/*/*',
      'ls ~/pin*.pdf',
      'ls ~root',
      'cp a.pdf ~root/.profile',
      `cd ~/bin; ls ${paths.workspace}`,
      'cd gone; cat ../pin.txt',
      '(cd x/y); cat ../../pin.txt',
      'cd x & cat ../pin.txt',
      'ls .?',
      'mv x/y/away away && cat away',
      `wc --f=${outside.home}/pin.txt`,
      `ls | grep "-f${outside.home}/pin.txt"`,
      'cp a.pdf ~/a.pdf',
      // What runs, is obeyed or was there.
      'mv more.sh test.sh',
      'mkdir -p .git/hooks && cp more.sh .git/hooks/pre-commit',
      'mkdir -p skills/x && cp a.pdf skills/x/SKILL.md',
      'rm a.pdf',
      'sh test.sh',
      'find x "-exec" sh test.sh ";"',
      "find x -name pin.txt '-delete'",
      'ls \r#;sh test.sh',
      'cp "-tx" more.sh test.sh',
      // Where it lands is not where its last word says.
      'cd x && cp --parents y/pin.txt ..',
      'cd new && cp --parents skills/tea/SKILL.md ..',
      'cp --parents -n x/test.sh old',
      'cp -u more.sh -n test.sh',
      `ls | sort -T${outside.home}/bin`,
      'cd old && cp * to',
      'cp more.sh "te\\\nst.sh"',
      'cp -- -n test.sh x',
      'mv -n -f more.sh test.sh',
      'ls gone && mv test.sh old.sh; cp more.sh test.sh',
      'mv test.sh gone/old.sh; cp more.sh test.sh',
      'echo() (mv test.sh old.sh) && cp more.sh test.sh',
      'curl -o x https://shop.example/x',
    ];
    const found = [];
    for (const command of [...free, ...asking]) found.push([command, await asks({ command })]);
    expect(found).toEqual([...free.map((one) => [one, false]), ...asking.map((one) => [one, true])]);
    expect(await asks({ command: 'ls', env: { LD_PRELOAD: 'x.so' } })).toBe(true);
    // Where the agent may write programs, `ls` may be its own.
    Object.assign(outside.env, { PATH: `${join(paths.workspace, 'bin')}:${process.env.PATH}` });
    expect(await asks({ command: 'ls' })).toBe(true);
  },
);
