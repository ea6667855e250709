import { githubMethods } from '../../../common/methods/github.ts';
import { registrar } from '../registrar.ts';

export const registerGithubRpc = registrar(githubMethods, {
  'github.status': { agent: 'open', run: (_, { services }) => services.github.view() },
  'github.signIn': { agent: 'accounts', secure: true, run: (_, { services }) => services.github.begin() },
  'github.signOut': { agent: 'accounts', secure: true, run: (_, { services }) => services.github.signOut() },
});
