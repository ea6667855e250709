import { modelMethods } from '../../../common/methods/models.ts';
import { abilitiesReport } from '../../models/abilities/abilities-report.ts';
import { modelUsesReport } from '../../models/uses/model-uses-report.ts';
import { registrar } from '../registrar.ts';
import { letOther, listModels, listModelsForColleague, previewRoute, setPolicy, setUse } from './models.ts';

export const registerModelsRpc = registrar(modelMethods, {
  'models.list': { agent: 'open', run: listModels, forColleague: listModelsForColleague },
  'models.uses': { agent: 'open', secure: true, run: (_, { services }) => modelUsesReport(services) },
  'models.setUse': { agent: 'setup', secure: true, run: setUse },
  'models.setPolicy': { agent: 'setup', run: setPolicy },
  'models.letOther': { agent: 'person', lasts: false, run: letOther },
  'routing.preview': { agent: 'open', run: previewRoute },
  'abilities.status': { agent: 'open', run: (_, { services }) => abilitiesReport(services) },
  'spend.list': { agent: 'open', secure: true, run: (filter, { services }) => services.spend.list(filter) },
});
