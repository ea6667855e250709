import { findCatalogApps } from '../../../common/connectors/app-catalogue.ts';
import { is } from '../../../common/fields/is.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';

export const catalogTool = defineTool({
  name: 'apps.catalog',
  description:
    'Finds services in the public Settings › Apps catalog by name or purpose, with the official address and sign-in type. It does not connect or contact the service.',
  fields: { query: is.text(100).maybe() },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: () => reversibleEffect('Read the public connected-apps catalog'),
  run: ({ query = '' }) => findCatalogApps(query),
});
