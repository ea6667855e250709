import { companyMethods } from '../../../common/methods/companies.ts';
import { exportsPasswords } from '../../security/agent-need.ts';
import { registrar } from '../registrar.ts';
import { callTool, listCompaniesWithFacts, openCompany, removeCompany } from './companies.ts';
import { exportCompany, exportSummary } from './export-company.ts';
import { importCompany } from './import-company.ts';

export const registerCompaniesRpc = registrar(companyMethods, {
  'companies.list': { agent: 'open', script: true, secure: true, run: listCompaniesWithFacts },
  // Another company's desktop process asks this one so to go.
  'companies.remove': { agent: 'setup', script: true, secure: true, run: removeCompany },
  'companies.export': { agent: exportsPasswords(exportSummary), script: true, secure: true, run: exportCompany },
  // The backup brings its own security settings.
  'companies.import': { agent: 'person', secure: true, run: importCompany },
  'companies.open': { agent: 'setup', secure: true, run: openCompany },
  'companies.tool': { agent: 'setup', script: true, secure: true, run: callTool },
});
