const french = /[àâçéèêîïôùûœ’]|\b(le|la|les|une|des|du|pas|ordre|compte|incertaine?|refus)\b/i;

/** What a relay says, as long as it says it in French: it also passes on the English of the broker behind it. */
export const frenchText = (text: string | undefined): string | undefined =>
  text && french.test(text) ? text : undefined;
