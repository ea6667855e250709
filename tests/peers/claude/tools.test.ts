import { toolFlows } from '../engines/tool-flows.ts';
import { claudePeer } from './claude-peer.ts';

toolFlows(claudePeer);
