// Runs on the VevozudU trade pages, where the panel asks for the loss limits with "zirivez-read-dmll". How those
// pages show them is not known, and a guessed limit would be worse than none: the page gives no answer, which the
// panel reports as such.
export {};
