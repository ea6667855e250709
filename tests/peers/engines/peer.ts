import type { JsonObject } from '../../../common/json.ts';
import type { AccountProvider } from '../../../common/models/providers.ts';
import type { ModelServer, ModelServerOptions } from '../../../fakes/model-server/model-server.ts';
import type { Reply } from '../../../fakes/model-server/steps.ts';
import type { RuntimeProcess } from '../../support/runtime-process.ts';

/** The folders of a machine that holds nothing yet. */
export interface PeerMachine {
  home: string;
  /** First on the PATH. */
  bin: string;
}

/** A real coding agent, and how the scripted model speaks to it. */
export interface Peer {
  provider: AccountProvider;
  server?: ModelServerOptions;
  /** Puts the program into `bin`, signed in with a made-up key at `model`. Gives what the runtime's environment needs. */
  setUp(machine: PeerMachine, model: ModelServer): Record<string, string>;
  /** What is left to do once the account's models are listed, such as choosing one. */
  prepare?(runtime: Pick<RuntimeProcess, 'call'>, accountId: string): Promise<void>;
  /** The model calls one of the runtime's tools. */
  callTool(name: string, args: JsonObject): Reply;
  /** The model makes this file with the program's own shell or editor. */
  writeByItself(path: string): Reply;
  /** The model puts "echo " before what stands in that file, with the program's own editor or shell. */
  changeByItself(path: string, text: string): Reply[];
  /** Files, by their path in the working folder, that would switch the program's questions off. */
  permissiveFiles: Record<string, string>;
  /** The provider says that the plan is used up. */
  limitReached(): Reply;
  /** The provider no longer knows the login. */
  loginLost: Reply;
  /** Where the program's own check must find the login gone as well. */
  forgetLogin?(home: string): void;
}
