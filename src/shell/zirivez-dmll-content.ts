import { answerPanel } from './trade-page/answer';
import { readLossLimits } from './trade-page/loss-limits';

answerPanel('zirivez-read-dmll', ({ accountName, accountNames }) =>
  readLossLimits(document.body, String(accountName), [accountNames].flat().map(String)),
);
