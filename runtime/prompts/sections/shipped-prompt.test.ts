import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { defaultSecurity } from '../../../common/security/security-settings.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { matchesToolPatterns } from '../../tools/offer/tool-patterns.ts';
import { promptRequest } from './prompt.test-support.ts';

const dottedWord = /(?<![\w./:@-])[a-z]+(?:\.|__)(?:[a-z][a-z_]+|\*)(?![\w/:*-])/g;
const fileName = /\.(md|json|css|pdf)$/;
const settingNames = ['profile.notes'];

test.each(['trust', 'secure'] as const)(
  'in %s mode no shipped prompt names a tool that its agent lacks',
  async (mode) => {
    const { services, mara, chat } = await danasCompany();
    services.settings.update({ security: defaultSecurity(mode) });
    const hires = [
      ...services.agents.templates().map(({ key }) => ({ name: key, template: key })),
      ...services.modes.list().map(({ key }) => ({ name: `in ${key}`, mode: key })),
    ];

    const unknown = hires.flatMap((hire) => {
      const agent = services.agents.create({ ...hire, managerId: mara, createdBy: humanId });
      services.tasks.repo.insert(sampleTask(`t${agent.id}`, { assigneeId: agent.id }));
      const request = promptRequest(services, agent.id, { conversationId: chat([agent.id]), taskId: `t${agent.id}` });
      const { stable, volatile } = services.prompts.prompt(request);
      expect(stable).not.toContain('{{');
      const tools = services.tools.specsFor(agent).map(({ name }) => name);
      return (`${stable}\n${volatile}`.match(dottedWord) ?? [])
        .map((word) => word.replace('__', '.'))
        .filter((word) => !fileName.test(word) && !settingNames.includes(word))
        .filter((word) => !tools.some((tool) => matchesToolPatterns(tool, [word, `${word}.*`])));
    });
    expect([...new Set(unknown)]).toEqual([]);
  },
);
