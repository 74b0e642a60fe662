/*
 * Creates a phone, prints the version and releases the phone again.
 */
#include <orvane/Phone.h>

#include <iostream>

int main() {
    Orvane::Phone* phone = Orvane::Phone::create();
    std::cout << Orvane::Phone::getVersion().c_str() << "\n";
    Orvane::Phone::release(phone);
}
