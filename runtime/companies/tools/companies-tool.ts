import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { companiesHere } from '../company-facts.ts';

export const listCompaniesTool = defineTool({
  name: 'companies.list',
  description: 'Lists the companies on this PC, each with its own data folder.',
  fields: {},
  category: 'read',
  does: 'reads',
  shows: 'inside',
  needs: {},
  describe: () => reversibleEffect('List the companies on this PC'),
  run: (_, { services }) => ({ companies: companiesHere(services) }),
});
