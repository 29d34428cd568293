import { answerPanel } from './trade-page/answer';
import { readOrderBook } from './trade-page/order-book';

answerPanel('zirivez-read-dom', ({ contracts }) =>
  readOrderBook(document.body, [contracts].flat().map(String)),
);
