// Runs on the VevozudU trade pages, where the panel asks for the order book with "zirivez-read-dom". How those pages
// show it is not known: the page gives no answer, and the ladder keeps to the book of the real-time hub.
export {};
