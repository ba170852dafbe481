/*
 * Throws for a new password that is easily guessed and returns nothing for one that passes. The
 * phone number counts anywhere in the password, whereas a listed word, a run or a repetition must
 * make up the whole of it.
 */
import { Refusal } from "../base/refusal";

/** What guessers try first, besides rows of the keyboard and repetitions */
const commonest = new Set(
  `password password1 password123 passw0rd p@ssw0rd iloveyou iloveyou1 sunshine princess football baseball superman
  welcome1 letmein1 trustno1 whatever computer internet admin123 admin888 administrator root1234 test1234 user1234
  abc12345 abcd1234 abc123456 abc123abc a1234567 a12345678 a123456789 1234567a 12345678a 123456789a aa123456 aa12345678
  qq123456 qq123456789 as123456 asd12345 asd123456 asdf1234 zxc123456 zxcv1234 zxcvbnm123 qwe12345 qwe123456 qwer1234
  qwerty12 qwerty123 qwerty123456 1234qwer 12345qwert 123qweasd qweasdzxc 123456qq 123456aa 123456abc 1q2w3e4r
  1q2w3e4r5t q1w2e3r4 1qaz2wsx 1qaz2wsx3edc qazwsxedc woaini123 woaini520 woaini521 woaini1314 woaini5201314 woaiwojia
  woaiwoziji 5201314a 52013140 5201314520 13145200 1314520520 520520520 wang1234 zhang123 li123456 wang123456
  zhang123456 chen123456 liu123456 caonima123 nihao123 nihao1234 19491001 20080808 11223344 1122334455 112233445566
  12344321 123454321 147258369 741852963 159357456 123123123a 123321123 12301230 00001111`.split(/\s+/),
);

/**
 * The digits stand twice so that a run may pass from 9 to 0, as in 78901234. The reversed copies
 * catch 87654321.
 */
const rows = ["01234567890123456789", "abcdefghijklmnopqrstuvwxyz", "qwertyuiopasdfghjklzxcvbnm"].flatMap(
  (row) => [row, [...row].reverse().join("")],
);

/** Refuses what a guesser who knows the number finds within the tries that he has. */
export function checkNewPassword(password: string, phone: string) {
  // The list and the rows are in lower case, so Password1 is found as password1. An empty phone is
  // skipped because every string includes the empty one.
  const typed = password.toLowerCase();
  if (phone && typed.includes(phone)) throw weak("密码不能包含你的手机号");
  const isRepeated = /^(.{1,4})\1+$/.test(typed);
  if (isRepeated || commonest.has(typed) || rows.some((row) => row.includes(typed))) {
    throw weak("这个密码太常见，很容易被猜到，请换一个");
  }
}

/**
 * Only builds the refusal; the caller has to throw it.
 */
const weak = (message: string) => new Refusal("PASSWORD_WEAK", message, { status: 400 });
