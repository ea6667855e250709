import { refuseNotBuilt } from './not-built.ts';

refuseNotBuilt('the command line');
